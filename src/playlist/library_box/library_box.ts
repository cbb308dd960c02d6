import { _zvDialog } from '../../core/dialog/dialog'
import { emptyTaken } from '../../core/double_tap'
import { _imeBusyNow } from '../../core/ime'
import { copyOf, part } from '../../core/markup'
import { setStatus } from '../../core/status/status'
import { _onlineBaseReady, libraryLinked } from '../../online/bases'
import { _libAfterChange } from '../../online/online_list'
import {
  _libById,
  _libConnect,
  _libDisconnect,
  _libDispName,
  _libIsConnected,
  _libRemove,
  _libRename,
  LIB_ACTIVE,
  LIB_BASE,
  LIBS,
  type LibraryEntry,
  librariesChanged,
  ownName,
} from '../../online/registry'
import {
  _plLibOpen,
  _plLibToggle,
  _plNetOpen,
  _plSheetMode,
  sheetChanged,
} from '../library_sheet/library_sheet'
import { _libConnectByCode, askToConnect, connect, connectTyped, showOther } from './connect'

// What the library sheet unfolds: the field for a library's code, and the user's libraries.

/** The library whose name is being typed. */
let renaming = ''

/** Brings the field and the libraries in line with what is open and connected. */
function _plOnlineUiRefresh() {
  part('#plObRow').hidden = _plSheetMode !== 'code'
  part('#onlineApiHist').ariaExpanded = String(_plLibOpen)
  const input = part<HTMLInputElement>('#onlineApiInput')
  if (document.activeElement !== input) input.value = ''
  const lib = _libById(LIB_ACTIVE)
  const name = _libDispName(lib)
  input.placeholder = lib ? `输入 6 位曲库码（当前：${name}）` : '输入 6 位曲库码'
  input.title = lib
    ? `输入曲库主人给的 6 位曲库码，点「连接」添加 / 切换（当前：${name} · ${whereOf(lib)}）`
    : '填曲库主人给的 6 位曲库码，点「连接」添加（需先登录官方账号）'
  part('#onlineApiSave').classList.toggle('connected', !!LIB_BASE)
  if (_plNetOpen && !LIBS.length) void _onlineBaseReady()
  _plLibBoxRender()
}

const whereOf = ({ code, url }: LibraryEntry) => (code ? `曲库码 ${code}` : url)

function _plLibBoxRender() {
  const box = part('#plLibBox')
  box.hidden = !_plLibOpen
  if (!_plLibOpen) renaming = ''
  // What the user types stays.
  if (box.hidden || (renaming && box.contains(document.activeElement))) return
  const { lib, act } = (document.activeElement as HTMLElement | null)?.dataset ?? {}
  const tip = copyOf('plBarMarkup', '.pl-lib-tip')
  tip.textContent = LIBS.length
    ? '官方曲库不可删除，只能断开；自建曲库可删除。已连接的曲库可点名字改名，点地址可切到浏览它。'
    : '正在读取曲库列表…'
  box.replaceChildren(...LIBS.map((one) => (one.id === renaming ? nameForm(one) : row(one))), tip)
  // The pressed button was replaced by its like.
  const buttons = [...box.querySelectorAll<HTMLElement>('[data-act]')]
  if (act) buttons.find(({ dataset }) => dataset.lib === lib && dataset.act === act)?.focus()
}

function row(lib: LibraryEntry) {
  const { id, url, code, official } = lib
  const el = copyOf('plBarMarkup', '.pl-lib')
  const connected = _libIsConnected(id)
  const active = id === LIB_ACTIVE
  el.classList.toggle('on', active)
  const button = (act: string, text: string, title: string, run: () => void) => {
    const one = part(`[data-act=${act}]`, el)
    if (text) one.textContent = text
    if (title) one.title = title
    one.dataset.lib = id
    one.onclick = run
    return one
  }
  const name = button(
    'name',
    `${active ? '✓ ' : ''}${_libDispName(lib)}`,
    connected ? '点名字可改名（留空恢复默认名）' : '连接后可以改名字',
    () => {
      if (!_libIsConnected(id)) return
      renaming = id
      ;(document.activeElement as HTMLElement | null)?.blur()
      _plLibBoxRender()
      part<HTMLInputElement>('.pl-lib-edit input').select()
    },
  )
  if (active) name.setAttribute('aria-current', 'true')
  button(
    'where',
    whereOf(lib),
    `${code ? `曲库码 ${code} · ` : ''}${url}${connected ? '（点这里切到浏览这个曲库）' : '（点这里连接这个曲库）'}`,
    () => (_libIsConnected(id) ? browse(lib) : link(lib)),
  )
  button(
    'link',
    connected ? '断开' : '连接',
    connected ? '断开连接（条目仍留在列表里）' : '连接此曲库（最多同时连 3 个，官方占 1 个名额）',
    () => (_libIsConnected(id) ? unlink(lib) : link(lib)),
  )
  if (official) part('[data-act=delete]', el).remove()
  else button('delete', '', '', () => askToRemove(lib))
  return el
}

function browse(lib: LibraryEntry) {
  if (lib.id === LIB_ACTIVE) return
  _libConnect(lib.id)
  setStatus(`● 已切换到「${_libDispName(lib)}」`)
  showOther()
}

/** One with a code may have moved since. */
function link(lib: LibraryEntry) {
  if (lib.code && !lib.official) void _libConnectByCode(lib.code)
  else connect(lib)
}

function unlink(lib: LibraryEntry) {
  _libDisconnect(lib.id)
  setStatus(`○ 已断开「${_libDispName(lib)}」`)
  _libAfterChange()
}

function askToRemove(lib: LibraryEntry) {
  const name = _libDispName(lib)
  _zvDialog(
    `确定删除曲库「${name}」吗？`,
    '只删除本机的这条地址记录，服务器上的歌不受影响。',
    ['删除', '取消'],
    [
      () => {
        if (!_libRemove(lib.id)) return
        setStatus(`○ 已删除曲库「${name}」`)
        _libAfterChange()
      },
    ],
  )
}

function nameForm(lib: LibraryEntry) {
  const form = copyOf('plBarMarkup', '.pl-lib-edit') as HTMLFormElement
  const input = part<HTMLInputElement>('input', form)
  input.ariaLabel = `给「${_libDispName(lib)}」改个名字`
  input.value = ownName(lib)
  const end = () => {
    renaming = ''
    librariesChanged()
    document.querySelector<HTMLElement>(`[data-act=name][data-lib=${CSS.escape(lib.id)}]`)?.focus()
  }
  form.onsubmit = (e) => {
    e.preventDefault()
    _libRename(lib.id, input.value)
    setStatus(`✓ 曲库已改名为「${_libDispName(lib)}」`)
    end()
  }
  part('[type=button]', form).onclick = end
  form.onkeydown = (e) => {
    if (e.key !== 'Escape' || _imeBusyNow(input, e)) return
    e.preventDefault() // the sheet stays
    end()
  }
  return form
}

export function startLibraryBox() {
  part('#plOnlineBar').append(copyOf('plBarMarkup', '.pl-bar'))
  for (const id of ['plTileCode', 'plTileLibs', 'plSheetTip']) part(`#${id}`).hidden = false
  const input = part<HTMLInputElement>('#onlineApiInput')
  part('#plObRow').onsubmit = async (e) => {
    e.preventDefault()
    const { value } = input
    if ((await connectTyped(value)) && (!input.value || input.value === value)) emptyTaken(input)
  }
  part('#onlineApiHist').onclick = () => _plLibToggle()
  libraryLinked.on(askToConnect)
  sheetChanged.on(_plOnlineUiRefresh)
  librariesChanged.on(_plOnlineUiRefresh)
  _plOnlineUiRefresh()
}
