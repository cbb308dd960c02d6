import { _plAudioEl } from '../../audio/element'
import { _TOUCH_DEV } from '../../core/platform/platform'
import { _accLoggedIn } from '../../core/server/account'
import { setStatus } from '../../core/status/status'
import { _onlineBaseReady } from '../../online/bases'
import { songUrl } from '../../online/channels'
import { _libById, _libIsConnected, LIB_ACTIVE } from '../../online/registry'
import type { OnlineItem } from '../../online/rows'
import { _libDirectWait } from '../../online/same_machine'
import { _plItems, _plKey, currentItem, indexOfKey, type PlaylistItem, setItems } from '../../songs/list'
import { _dlCacheMap, _dlProg, _plCaching, _plDlFail } from '../../storage/download_state'
import { _opfList } from '../../storage/private_store'
import { _plCloudCache } from '../download_cache'
import { playOn } from '../play'
import { askToPlay, stillWanted } from '../request'

// Songs of libraries: heard at once while they load, and kept on this device. Computers keep what they play; phones
// only what the user downloads, so that the stream has the line for itself.

const DIRECT_MS = 1200
/** So little is not worth a request: it comes with the next whole download. */
const SPARE = 1024 ** 2
const STEADY_MS = 600
const PATIENCE_MS = 8000

const NO_ID = '⚠️ 曲库条目缺少 id'

const megabytes = (bytes: number) => Math.round(bytes / 1024 ** 2)
const cachedBytes = (key: string) => {
  const state = _dlCacheMap.get(key)
  return state?.status === 'partial' ? state.bytes : 0
}
const isStored = ({ file, lfKey, idbKey, opfKey }: PlaylistItem) =>
  !!(file || lfKey || idbKey || (opfKey && _opfList.has(opfKey)))

/** Plays a library's song: from this device if it is here, else as it comes. `auto` when nobody asked for it. */
export async function _plPlayOnline(row: OnlineItem, auto = false) {
  const { fkey: key, id, name, size } = row
  const current = currentItem()
  // A second tap, while the song plays and is being kept.
  if (_plCaching.has(key) && current && _plKey(current) === key && !_plAudioEl().paused) return
  const request = askToPlay({ auto, tap: !auto })
  const lib = row._lib ?? LIB_ACTIVE

  /** From the list, if it is there: the play operation fetches its bytes, or streams what is gone. */
  const playEntry = () => {
    const item = _plItems[indexOfKey(key)]
    if (item && id && !item.partial && !isStored(item)) {
      if (!item.url) Object.assign(item, { oid: id, lib, opfKey: key, bigLocalStub: false })
      // The library that it came from is closed to the user, this one has the song too.
      else if (_plSrcBlocked(item)) Object.assign(item, { oid: id, lib, url: songUrl(row, id) })
    }
    if (item) playOn(item, request)
    return !!item
  }
  const append = (item: PlaylistItem) => {
    setItems([..._plItems, item])
    return playOn(item, request)
  }

  if (playEntry()) return
  if (!id) return setStatus(NO_ID)
  if (_opfList.has(key)) {
    if (append({ name, size, oid: id, lib, opfKey: key }))
      setStatus('✓ 已缓存：手机本地播放（音乐+频谱都已在这台手机上）')
    return
  }
  await _onlineBaseReady()
  await _libDirectWait(lib, DIRECT_MS)
  // Another tap may have brought it into the list meanwhile.
  if (!stillWanted(request) || playEntry()) return
  const url = songUrl(row, id)
  if (!append({ name, url, size, online: true, oid: id, lib })) return
  setStatus(
    _TOUCH_DEV
      ? '☁ 正在优先在线播放；频谱将按播放进度流式生成，需要离线听时点歌曲右侧 ⬇ 下载'
      : '☁ 正在在线播放；频谱按播放进度流式生成（重复听后从本机缓存读取）',
  )
  if (!_TOUCH_DEV) void _plCloudCache(row, url)
}

/** Copies a library's whole song to this device, because the user wants it. */
export async function _plCloudDownload(row: OnlineItem) {
  const { fkey: key, id, name } = row
  if (!id) return setStatus(NO_ID)
  _plDlFail.delete(key)
  if (_plCaching.has(key) || _dlProg.has(key))
    return setStatus(`☁ 这首歌正在下载中（${Math.round((_dlProg.get(key) ?? 0) * 100)}%），请稍候…`)
  if (_dlCacheMap.get(key)?.status === 'full') return setStatus('● 这首歌已完整缓存在本机，无需重复下载')
  const cached = cachedBytes(key)
  setStatus(cached ? `☁ 继续下载：${name}（已缓存 ${megabytes(cached)}MB）` : `☁ 开始下载：${name}`)
  await _onlineBaseReady()
  await _plCloudCache(row, songUrl(row, id), true)
}

/** The song that now plays is here in part: the rest follows. On a phone it waits until the song plays steadily. */
export async function _plCloudResumePartial(item: PlaylistItem) {
  const { name, partial, oid, lib, size = 0 } = item
  const key = _plKey(item)
  const bytes = cachedBytes(key)
  if (!partial || !oid || _plCaching.has(key) || size - bytes <= SPARE) return
  for (let waited = 0; _TOUCH_DEV && waited < PATIENCE_MS; waited += STEADY_MS) {
    await new Promise((done) => setTimeout(done, STEADY_MS))
    if (currentItem() !== item) return
    const { paused, readyState } = _plAudioEl()
    if (!paused && readyState >= HTMLMediaElement.HAVE_FUTURE_DATA) break
  }
  await _onlineBaseReady()
  // A removed library's id would mean another song in the next one.
  if (_plCaching.has(key) || (lib && !_libById(lib))) return
  setStatus(`☁ 续传缓存：${name}（已缓存 ${megabytes(bytes)}MB）`)
  await _plCloudCache(item, songUrl(item, oid))
}

/** The song cannot play now: its library is not connected, and nothing of it is here. */
export function _plSrcBlocked(song: PlaylistItem | OnlineItem): boolean {
  const lib = (song as PlaylistItem).lib || (song as OnlineItem)._lib
  if (!lib || isStored(song) || _opfList.has(_plKey(song))) return false
  return _accLoggedIn() ? !_libIsConnected(lib) : lib === 'official'
}
