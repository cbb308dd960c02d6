import type { PairState } from '../../protocol/account'
import { _copyText } from '../core/clipboard'
import { copyOf, part } from '../core/markup'
import { type Answer, ask } from '../core/server/ask'
import { isOwnMachine } from '../online/same_machine'
import { since } from './library_formats'
import { confirmed, fields, must, put, server, toast, why } from './page'

/** The state that the server told last. */
let PAIR: PairState | null = null
const NO_CODE = '------'

async function copyText(text: string) {
  if (await _copyText(text)) toast(`已复制：${text}`)
  else toast('复制失败，请长按手动复制', true)
}

function renderPair(state: PairState) {
  const body = part('#pairBody')
  const isSame = PAIR?.loggedIn === state.loggedIn
  PAIR = state
  if (!state.loggedIn) {
    const form = copyOf('pairFree')
    part<HTMLInputElement>('#pairOfficial', form).value = state.official || ''
    return body.replaceChildren(form)
  }
  if (!isSame) body.replaceChildren(copyOf('pairBound'))
  const text = state.authFailed ? '登录已失效，请重新绑定' : state.lastError || '同步正常'
  fields(body, {
    code: state.code || NO_CODE,
    account: state.account || '--',
    state: text,
    beat: since(state.lastBeat),
    url: state.url || '（等待隧道地址）',
  })
  part('[data-f="state"]', body).className = text === '同步正常' ? 'ok' : 'warn'
}

/** Reads the binding. The form is left alone once it stands there: somebody may be typing. */
export async function loadPair(force = false) {
  if (PAIR && !PAIR.loggedIn && !force) return
  try {
    renderPair(must(await ask(server(), 'GET /api/pair/state')))
  } catch (error) {
    if (PAIR) return toast(`连接码状态读取失败：${why(error)}`, true)
    const line = document.createElement('p')
    line.textContent = `连接码状态读取失败：${why(error)}`
    part('#pairBody').replaceChildren(line)
  }
}

async function change(request: Promise<Answer<PairState>>, done: string, failed: string) {
  try {
    renderPair(must(await request))
    toast(done)
    return true
  } catch (error) {
    toast(`${failed}：${why(error)}`, true)
    return false
  }
}

async function bind() {
  const value = (id: string) => part<HTMLInputElement>(`#${id}`).value
  const body = {
    name: value('pairName').trim(),
    password: value('pairPw'),
    official: value('pairOfficial').trim(),
  }
  if (!body.name || !body.password) return toast('请填写官方账号和密码', true)
  const button = part<HTMLButtonElement>('#btnPairLogin')
  button.disabled = true
  const request = ask(server(), 'POST /api/pair/login', { body })
  if (await change(request, '已绑定官方账号，正在同步地址…', '绑定失败')) setTimeout(loadPair, 1500)
  button.disabled = false
}

const actions: Record<string, () => void> = {
  btnPairRefresh: () =>
    void change(ask(server(), 'POST /api/pair/refresh', { body: {} }), '已同步', '同步失败'),
  btnPairReset: () =>
    confirmed('重置后旧码立即失效，用户需要用新码重新连接。确定重置？', '重置', () =>
      change(ask(server(), 'POST /api/pair/reset', { body: {} }), '已重置连接码', '重置失败'),
    ),
  btnPairLogout: () =>
    confirmed('解绑后本曲库不再向官方同步地址（用户输码将连不上）。确定解绑？', '解绑', () =>
      change(ask(server(), 'POST /api/pair/logout', { body: {} }), '已解绑', '解绑失败'),
    ),
}

/** Lists the addresses under which people reach the library. `address`: the one that its server knows. */
export async function loadAddr(address = '') {
  const health = await ask(server(), 'GET /api/health').catch(() => null)
  const rows = new Map<string, { tag: string; note: string }>()
  const add = (tag: string, address: string | undefined, note: string) => {
    const url = String(address ?? '').replace(/\/+$/, '')
    if (/^https?:\/\//i.test(url) && !rows.has(url)) rows.set(url, { tag, note })
  }
  add('对外地址', health?.value?.mediaBase, '网页 / App 通用（https）')
  add('直连地址', health?.value?.mediaBaseDirect, '安卓 App 更快（http 直连）')
  add('曲库地址', address, '别的设备用它访问本曲库')
  // That leads other devices to themselves.
  if (!isOwnMachine()) add('当前访问', location.origin, '你现在打开本面板用的地址')
  const list = part('#addrList')
  const sig = JSON.stringify([...rows])
  if (list.dataset.sig === sig) return
  list.dataset.sig = sig
  list.replaceChildren(
    ...[...rows].map(([url, { tag, note }]) => {
      const row = copyOf('addrRow')
      fields(row, { tag, url, note })
      const link = part<HTMLAnchorElement>('a', row)
      link.href = link.title = url
      return row
    }),
  )
  if (!rows.size) list.textContent = '未取到可用地址'
  const hint = '把整条地址复制发给用户即可（用户填进 App 的「连接曲库」，点「连接」就能听本曲库的歌）。'
  put('addrHint', rows.size ? hint : '')
}

export function startShare() {
  part('#pairCard').onclick = ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('button')
    const code = PAIR?.code ?? ''
    if (button?.dataset.copy !== undefined && code && code !== NO_CODE) void copyText(code)
    else actions[button?.id ?? '']?.()
  }
  part('#pairCard').onsubmit = (e) => {
    e.preventDefault()
    void bind()
  }
  part('#addrList').onclick = (e) => {
    const button = (e.target as Element).closest('[data-copy]')
    const url = button?.parentElement?.querySelector('a')?.title
    if (!url) return
    e.preventDefault()
    void copyText(url)
  }
}
