import { _TOUCH_DEV } from '../core/platform/platform'
import { _accLoggedIn } from '../core/server/account'
import { setStatus } from '../core/status/status'
import { _plAudioEl } from '../playback/element'
import { _plItems, _plKey, currentItem, indexOfKey, type PlaylistItem, setItems } from '../playback/list'
import { _plPlay, playOn } from '../playback/play'
import { askToPlay, stillWanted } from '../playback/request'
import { _plCloudCache } from '../storage/download_cache'
import { _dlCacheMap, _dlProg, _plCaching, _plDlFail } from '../storage/download_state'
import { _plLocalUrlFor } from '../storage/pieces'
import { _opfList, opfFile } from '../storage/private_store'
import { _onlineBaseReady } from './bases'
import { _onlineUrlFor } from './channels'
import type { OnlineItem } from './online_list'
import { _libById, _libIsConnected, _libIsOfficial, LIB_ACTIVE } from './registry'

// A song of a library becomes an entry of the play list: from this device where it is stored, else streamed. Away from
// phones it is stored on the way.

/** Less than this is fetched when the cache is completed. */
const SMALL_REST = 1024 ** 2
const POLL_MS = 600
const POLL_MAX_MS = 8000

type Song = Pick<OnlineItem, 'id' | 'name' | 'size' | '_lib'>

const streamUrl = ({ id, _lib = LIB_ACTIVE }: Song) =>
  _onlineUrlFor({ lib: _lib }, `/api/online/file?id=${encodeURIComponent(id)}`)

const cachedBytes = (key: string) => {
  const state = _dlCacheMap.get(key)
  return state?.status === 'partial' ? state.bytes : 0
}
const megabytes = (bytes: number) => Math.round(bytes / 1024 ** 2)
const running = (key: string) => _plCaching.has(key)

/** Whether the entry's bytes are anywhere on this device. */
const isHere = ({ file, url, lfKey, idbKey, opfKey }: PlaylistItem) =>
  !!(file || url || lfKey || idbKey || (opfKey && _opfList.has(opfKey)))

/** Plays a song of a library. `auto` when the user has not asked for it. */
export async function _plPlayOnline(row: OnlineItem, auto = false) {
  const { id, name, size, fkey } = row
  const current = currentItem()
  // It is arriving already: a second tap would begin anew.
  if (running(fkey) && current && _plKey(current) === fkey && !_plAudioEl().paused) return
  const at = indexOfKey(fkey)
  const known = _plItems[at]
  if (known && (isHere(known) || !id)) return _plPlay(at, { auto, tap: !auto })
  if (!id) return setStatus('⚠️ 曲库条目缺少 id')

  const request = askToPlay({ auto })
  const lib = row._lib ?? LIB_ACTIVE
  const file = !known && _opfList.has(fkey) ? await opfFile(fkey) : null
  const found: Partial<PlaylistItem> = { name, size, oid: id, lib }
  if (file?.size) {
    Object.assign(found, { size: file.size, file })
    found.url = _plLocalUrlFor(found as PlaylistItem)
  } else {
    await _onlineBaseReady()
    Object.assign(found, { online: true, url: streamUrl(row) })
  }
  if (!stillWanted(request)) return
  // A second tap may have put it there meanwhile.
  let item = _plItems[indexOfKey(fkey)]
  if (!item) {
    item = found as PlaylistItem
    setItems([..._plItems, item])
  } else if (!isHere(item)) Object.assign(item, found, { opfKey: '' })
  if (!playOn(item, request)) return
  if (item.file) return setStatus('✓ 已缓存：手机本地播放（音乐+频谱都已在这台手机上）')
  if (_TOUCH_DEV)
    return setStatus(
      known
        ? '☁ 正在优先在线播放；需要离线听时点歌曲右侧 ⬇ 下载'
        : '☁ 正在优先在线播放；频谱将按播放进度流式生成，需要离线听时点歌曲右侧 ⬇ 下载',
    )
  setStatus(
    known
      ? '☁ 本地缓存已被系统清理，正在重新在线播放并缓存到手机…'
      : '☁ 正在在线播放；频谱按播放进度流式生成（重复听后从本机缓存读取）',
  )
  void _plCloudCache(row, streamUrl(row))
}

/** Stores a song of a library on this device. */
export async function _plCloudDownload(row: OnlineItem) {
  if (!row?.id) return setStatus('⚠️ 曲库条目缺少 id')
  const { fkey, name } = row
  _plDlFail.delete(fkey)
  const progress = _dlProg.get(fkey)
  if (progress !== undefined)
    return setStatus(`☁ 这首歌正在下载中（${Math.round(progress * 100)}%），请稍候…`)
  if (_dlCacheMap.get(fkey)?.status === 'full') return setStatus('● 这首歌已完整缓存在本机，无需重复下载')
  await _onlineBaseReady()
  const bytes = cachedBytes(fkey)
  setStatus(bytes ? `☁ 继续下载：${name}（已缓存 ${megabytes(bytes)}MB）` : `☁ 开始下载：${name}`)
  void _plCloudCache(row, streamUrl(row), true)
}

/** Goes on storing a song that is here in part and plays. */
export async function _plCloudResumePartial(item: PlaylistItem) {
  const { partial, oid, size = 0, name, lib } = item
  const key = _plKey(item)
  const bytes = cachedBytes(key)
  if (!partial || !oid || running(key) || size - bytes <= SMALL_REST) return
  // On a phone the song comes first: the line is its own until it plays steadily.
  for (let waited = 0; _TOUCH_DEV && waited < POLL_MAX_MS; waited += POLL_MS) {
    await new Promise((done) => setTimeout(done, POLL_MS))
    if (currentItem() !== item) return
    const { paused, readyState } = _plAudioEl()
    if (!paused && readyState >= HTMLMediaElement.HAVE_FUTURE_DATA) break
  }
  await _onlineBaseReady()
  if (running(key) || currentItem() !== item) return
  setStatus(`☁ 续传缓存：${name}（已缓存 ${megabytes(bytes)}MB）`)
  void _plCloudCache(item, streamUrl({ id: oid, name, size, _lib: lib }))
}

/** A song that cannot play now: its library is not connected, and nothing of it is here. */
export function _plSrcBlocked(item: PlaylistItem | OnlineItem): boolean {
  const { file, lfKey, opfKey, lib } = item as PlaylistItem
  const from = lib ?? (item as OnlineItem)._lib
  if (!from || file || lfKey || (opfKey && _opfList.has(opfKey))) return false
  return _accLoggedIn() ? !_libIsConnected(from) : _libIsOfficial(_libById(from))
}
