import { playerAudio } from '../../audio/element'
import { _TOUCH_DEV } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { _onlineBaseReady } from '../../online/bases'
import { songUrl } from '../../online/channels'
import { _libById } from '../../online/registry'
import type { OnlineItem } from '../../online/rows'
import { _plKey } from '../../songs/key'
import { currentItem, type PlaylistItem } from '../../songs/list'
import { _dlCacheMap, _dlProg, _plCaching, markDownload } from '../../storage/download_state'
import { _plCloudCache } from './download_cache'
import { comesFirst } from './turns'

// When songs of libraries are copied to this device: the user asks for it, or plays one that is here in part.

const STEADY_MS = 600
const PATIENCE_MS = 8000

export const NO_ID = '⚠️ 曲库条目缺少 id'

const megabytes = (bytes: number) => Math.round(bytes / 1024 ** 2)
const cachedBytes = (key: string) => {
  const state = _dlCacheMap.get(key)
  return state?.status === 'partial' ? state.bytes : 0
}

/** Copies a library's whole song to this device, because the user wants it. `many`: it is one of many. */
export async function _plCloudDownload(row: OnlineItem, many = false) {
  const { fkey: key, id, name } = row
  if (!id) return setStatus(NO_ID)
  markDownload(key, { failure: undefined })
  if (_plCaching.has(key) || _dlProg.has(key)) {
    comesFirst(key)
    return setStatus(`☁ 这首歌正在下载中（${Math.round((_dlProg.get(key) ?? 0) * 100)}%），请稍候…`)
  }
  if (_dlCacheMap.get(key)?.status === 'full') return setStatus('● 这首歌已完整缓存在本机，无需重复下载')
  const cached = cachedBytes(key)
  setStatus(cached ? `☁ 继续下载：${name}（已缓存 ${megabytes(cached)}MB）` : `☁ 开始下载：${name}`)
  await _onlineBaseReady()
  await _plCloudCache(row, songUrl(row, id), true, many)
}

/** The song that now plays is here in part: the rest follows. On a phone it waits until the song plays steadily. */
export async function _plCloudResumePartial(item: PlaylistItem) {
  const { name, partial, oid, lib } = item
  const key = _plKey(item)
  if (!partial || !oid || _plCaching.has(key)) return
  for (let waited = 0; _TOUCH_DEV && waited < PATIENCE_MS; waited += STEADY_MS) {
    await new Promise((done) => setTimeout(done, STEADY_MS))
    if (currentItem() !== item) return
    const { paused, readyState } = playerAudio
    if (!paused && readyState >= HTMLMediaElement.HAVE_FUTURE_DATA) break
  }
  await _onlineBaseReady()
  // A removed library's id would mean another song in the next one.
  if (_plCaching.has(key) || (lib && !_libById(lib))) return
  setStatus(`☁ 续传缓存：${name}（已缓存 ${megabytes(cachedBytes(key))}MB）`)
  await _plCloudCache(item, songUrl(item, oid))
}
