import type { MarketReview, ReviewItem } from '../../protocol/market'
import { _zvDialog } from '../core/dialog/dialog'
import { part } from '../core/markup'
import { ask } from '../core/server/ask'
import { bytes } from './formats'
import { askText, badge, drawRows, fields, put, server, toast, why } from './page'

const SKIN_KIND_CN: Record<string, string> = { spec: '音浪皮肤', bg: '背景 Mod', milk: '奶滴视觉' }
const states: Record<string, [text: string, badge: string]> = {
  pending: ['待审核', 'warn'],
  approved: ['已通过', 'ok'],
  rejected: ['已拒绝', 'bad'],
}
const order = Object.keys(states)
const done = { approve: '通过', reject: '拒绝/下架', delete: '删除', deleteAll: '全部删除' }
const EVERY = 4000
/** Rows that are drawn at first, and more each time that somebody nears their end, px. */
const SOME = 30
const NEAR = 600

/** The list that stands in the table, as text. */
let _skinSig = ''
let _skinBusy = false
/** When the list was last asked for, ms. */
let _skinTimer = 0
/** What the server told last, and what of it the table has room for, in its order. */
let all: readonly ReviewItem[] = []
let shown: readonly ReviewItem[] = []
let drawn = SOME

const kindOf = ({ kind }: Partial<ReviewItem>) => kind || 'spec'
const placeOf = ({ status }: ReviewItem) => (order.indexOf(status) + order.length + 1) % (order.length + 1)

function renderSkinTable() {
  const kind = part<HTMLSelectElement>('#skinKind').value
  shown = all.filter((item) => !kind || kindOf(item) === kind).sort((a, b) => placeOf(a) - placeOf(b))
  drawSome(kind ? '该类型下暂无内容' : '暂无内容（用户在 App 里上传后会出现在这里）')
}

function drawSome(none = '') {
  drawRows(
    {
      table: 'skinTable',
      row: 'skinRow',
      none,
      key: ({ id }: ReviewItem) => id,
      fill: (row, item) => {
        const [text, name] = states[item.status] ?? [item.status || '?', 'bad']
        fields(row, {
          status: text,
          note: item.note,
          kind: SKIN_KIND_CN[kindOf(item)] ?? item.kind,
          name: item.name || '(无名)',
          by: `${item.id} · 作者 ${item.author || '匿名'}`,
          size: bytes(item.size),
          ts: item.ts,
        })
        part('.badge', row).className = `badge ${name}`
        part('[data-act="approve"]', row).hidden = item.status === 'approved'
        const reject = part('[data-act="reject"]', row)
        reject.hidden = item.status !== 'pending' && item.status !== 'approved'
        put(reject, item.status === 'approved' ? '↩ 下架' : '✕ 拒绝')
      },
    },
    shown.slice(0, drawn),
  )
}

/** Reads the list, and draws it when it is another one. */
export async function skinRefresh(force = false) {
  if (_skinBusy || (!force && Math.abs(Date.now() - _skinTimer) < EVERY)) return
  _skinTimer = Date.now()
  const answer = await ask(server(), 'GET /api/skins/pending').catch(() => null)
  if (answer?.value?.ok !== true) return badge('bSkin', '读取失败', 'bad')
  const list = answer.value.data ?? []
  all = list
  const count = (status: string) => list.filter((item) => item.status === status).length
  const [waiting, open] = [count('pending'), count('approved')]
  if (waiting) badge('bSkin', `待审 ${waiting} / 已公开 ${open}`, 'warn')
  else badge('bSkin', `已公开 ${open}`, 'ok')
  const sig = JSON.stringify(list)
  if (!force && sig === _skinSig) return
  _skinSig = sig
  renderSkinTable()
}

async function skinAct(id: string, action: MarketReview['action'], reason = '') {
  _skinBusy = true
  try {
    const { value } = await ask(server(), 'POST /api/skins/review', { body: { id, action, reason } })
    if (!value) throw new Error('服务器的回应看不懂')
    if (value.ok) toast(`✅ 已${done[action]}`)
    else toast(`⚠ ${value.error || '失败'}`, true)
  } catch (error) {
    toast(`⚠ 操作失败：${why(error)}`, true)
  }
  _skinBusy = false
  void skinRefresh(true)
}

/** Whoever has sent a thousand things can be got rid of at once. */
function askDelete(id: string) {
  const item = all.find((one) => one.id === id)
  const alike = all.filter(({ author, status }) => author === item?.author && status === item.status).length
  const buttons = [
    '删除',
    `删除该账号全部${states[item?.status ?? '']?.[0] ?? ''}内容（${alike} 项）`,
    '取消',
  ]
  const acts = [() => skinAct(id, 'delete'), () => skinAct(id, 'deleteAll'), null]
  if (alike < 2) for (const list of [buttons, acts]) list.splice(1, 1)
  _zvDialog(null, '彻底删除该皮肤（含磁盘文件）？此操作不可恢复。', buttons, acts)
}

export function startReview() {
  part('#btnSkinRf').onclick = () => skinRefresh(true)
  part('#skinKind').onchange = () => {
    _skinSig = ''
    drawn = SOME
    void skinRefresh(true)
  }
  const box = part('#skinBox')
  box.onscroll = () => {
    if (drawn >= shown.length || box.scrollHeight - box.scrollTop - box.clientHeight > NEAR) return
    drawn += SOME
    drawSome()
  }
  part('#skinTable').onclick = ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('[data-act]')
    const id = button?.closest('tr')?.dataset.id
    const action = button?.dataset.act as MarketReview['action'] | undefined
    if (!id || !action) return
    if (action === 'reject')
      askText('拒绝 / 下架原因（可留空）：', '', (reason) => void skinAct(id, action, reason))
    else if (action === 'delete') askDelete(id)
    else void skinAct(id, action)
  }
}
