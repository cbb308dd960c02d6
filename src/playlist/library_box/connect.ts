import { _zvDialog } from '../../core/dialog/dialog'
import { _accKnown } from '../../core/server/account'
import { _onlineBaseClean } from '../../core/server/address'
import { nameOf, setLink } from '../../core/server/api_base'
import { setStatus } from '../../core/status/status'
import { _accReflect, _needLoginUi } from '../../online/account_session'
import { ONLINE_BASE } from '../../online/bases'
import { _libAfterChange } from '../../online/online_list'
import { codesAreFresh, resolveCode } from '../../online/pairing'
import {
  _libConnect,
  _libDispName,
  _libStoreSave,
  _libUpsert,
  _libUpsertCode,
  LIB_CONNECT_MAX,
  type LibraryEntry,
  librariesChanged,
  sixDigits,
} from '../../online/registry'
import { restoring } from '../../playback/going_on/interrupted'
import { _plLibReady } from '../../storage/library_ready'
import { setQuery } from '../list_state'

const NO_CODE = '⚠️ 请输入 6 位曲库码'

/** Connects a library and browses it. False when too many are connected. */
export function connect(lib: LibraryEntry): boolean {
  if (!_libConnect(lib.id)) {
    // A new one stands in the list all the same.
    _libStoreSave()
    librariesChanged()
    setStatus(`⚠️ 最多同时连接 ${LIB_CONNECT_MAX} 个曲库（官方曲库占 1 个名额），请先断开一个`)
    return false
  }
  setStatus(`● 已连接「${_libDispName(lib)}」`)
  showOther()
  return true
}

/** Another library is browsed. What was looked for in the one before would hide its songs. */
export function showOther() {
  setQuery('')
  _libAfterChange()
}

/** Finds the library that a code leads to today, and connects it. */
export async function _libConnectByCode(text: string): Promise<boolean> {
  const code = sixDigits(text)
  if (!code) {
    setStatus(NO_CODE)
    return false
  }
  if (_needLoginUi('曲库码')) return false
  setStatus(`● 正在解析曲库码 ${code}…`)
  const answer = await resolveCode(code).catch(() => null)
  if (!answer) setStatus('⚠️ 解析曲库码失败，请检查网络后重试')
  else if (answer.ok) {
    const lib = _libUpsertCode(answer.url ?? '', code)
    if (lib) {
      const done = connect(lib)
      if (done) codesAreFresh()
      return done
    }
    setStatus('⚠️ 曲库码解析结果无效，请联系曲库主人')
  } else {
    setStatus(`⚠️ ${answer.error || '曲库码解析失败，请检查是否 6 位且未过期'}`)
    // The login may have ended: the service is asked, and the user hears of it.
    if (answer.status === 401 || answer.needLogin) _accReflect()
  }
  return false
}

/** Connects what the user has typed: a code, however it is written, or an address. */
export async function connectTyped(text: string): Promise<boolean> {
  const bare = text.replace(/[\s-]/g, '')
  if (/^\d{6}$/.test(bare)) return _libConnectByCode(bare)
  const url = _onlineBaseClean(text)
  if (url && url === ONLINE_BASE && !_accKnown()) return !_needLoginUi('官方曲库')
  const lib = _libUpsert(url)
  if (lib) return connect(lib)
  setStatus(NO_CODE)
  return false
}

/** The page was opened with a link to that library. */
export async function askToConnect(url: string) {
  setLink('online') // a reload does not ask again
  // The start has its own word about the last song.
  await _plLibReady
  await restoring
  _zvDialog(
    '连接这个曲库？',
    `打开的链接想连接曲库 ${nameOf(url)}。\n连接后它会知道你的账号名。不认识它就不要连接。`,
    ['连接', '不连接'],
    [() => connectTyped(url)],
    { careful: true },
  )
}
