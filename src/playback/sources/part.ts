import { _plAudioEl, hasSource, loadSource, playsStored } from '../../audio/element'
import { Policy } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { songUrl } from '../../online/channels'
import { songChanging } from '../../songs/events'
import { _plKey, currentItem, type PlaylistItem } from '../../songs/list'
import { _plBigFile } from '../../storage/big_files'
import { _dlBytes, _dlCacheMap } from '../../storage/download_state'
import { __zvDur } from '../../storage/durations'
import { _plPlayWithRetry } from '../play'
import { _swStreamUrl } from './worker'

// A song of a library whose beginning is stored here. It plays from the device as far as that reaches:
//
//   stored ── seek beyond it, or its end ──► streamed ── fails, or is silent for 10 s ──► stored, until asked for again
//      ▲──────────── seek back into it ─────────┘
//
// While anything streams, downloads wait: two of them on a narrow link would both stutter.

/** Subtracted from what is stored: better a little early than silent. */
const MARGIN_S = 5
const WATCH_MS = 10_000
const STALL_MS = 2000
/** A beginning that holds as much is the whole song, but for its last tags. */
const WHOLE = 0.98

/** Keys of the songs whose stream failed since the user last asked for it. */
export const _plPartOnlineFail = new Set<string>()
let watchTimer = 0

/** The current song, when a part of it is stored. */
function current() {
  const item = currentItem()
  return item?.partial && item.file ? item : null
}

/** The address of the stored part; "" when it is too big for the player to take whole. */
const storedUrl = (item: PlaylistItem) =>
  item._swStream
    ? _swStreamUrl(item)
    : Policy.bigFile === 'sw-stream' && _plBigFile(item)
      ? ''
      : (item.url ?? '')

const storedBytes = (key: string) => {
  const state = _dlCacheMap.get(key)
  // The running download knows better than what was found at the start.
  return _dlBytes.get(key) || (state?.status === 'partial' ? state.bytes : 0)
}

const coveredOf = (item: PlaylistItem, length: number) =>
  item.size && length > 0 && Number.isFinite(length)
    ? Math.max(0, (length * storedBytes(_plKey(item))) / item.size - MARGIN_S)
    : 0

/** Seconds that the stored part covers, 0 while that is unknown. */
export function _plPartCachedTime(item: PlaylistItem): number {
  const { duration } = _plAudioEl()
  return duration > 0 ? coveredOf(item, item._fullDur || duration) : 0
}

/** Only the stream has that second of the song. */
export function isBeyondStored(item: PlaylistItem, at: number) {
  const covered = item.partial && item.oid ? coveredOf(item, item._fullDur || __zvDur.get(_plKey(item))) : 0
  return covered > 0 && at > covered
}

/** Where the song stood when it left its stored part. */
let leftStored = 0

/** Changes between the stored part and the stream. `play` false keeps a paused song paused. */
export function _plPartialSwitchSrc(
  item: PlaylistItem,
  want: 'local' | 'online',
  at = _plAudioEl().currentTime,
  play = true,
): boolean {
  const online = want === 'online'
  if (!item.partial || !item.file || online === !playsStored()) return false
  if (online && (!item.oid || _plPartOnlineFail.has(_plKey(item)))) return false
  const src = online ? songUrl(item, item.oid) : storedUrl(item)
  if (!src) return false
  if (online) leftStored = _plAudioEl().currentTime
  loadSource(src, at)
  if (play) _plPlayWithRetry(_plAudioEl())
  if (online) {
    setStatus('☁ 跳到未缓存区段：改走云端流播放（缓存已让路，播完这段会更快补缓存）')
    _plWatchPartialOnline(item)
  }
  return true
}

/** Goes over to the stream when the song has reached the end of its stored part. */
export function _plPartialAutoUpgrade(): boolean {
  const item = current()
  if (!item || !playsStored()) return false
  const covered = _plPartCachedTime(item)
  const at = _plAudioEl().currentTime
  return covered > 0 && at >= covered && _plPartialSwitchSrc(item, 'online', at)
}

/** The source has ended: goes on with the stream when that was not the whole song. */
export function partialGoesOn(): boolean {
  const item = current()
  if (!item?.size || !playsStored()) return false
  const bytes = storedBytes(_plKey(item))
  const { duration, currentTime } = _plAudioEl()
  const cutOff = (bytes > 0 && bytes < item.size * WHOLE) || duration < (item._fullDur || 0) - MARGIN_S
  return cutOff && _plPartialSwitchSrc(item, 'online', currentTime)
}

/** Downloads pause while the player needs the network. */
export function _plDlShouldYield(): boolean {
  const el = _plAudioEl()
  return !!el && !el.paused && !el.ended && hasSource() && !playsStored() && !hasTheRest(el)
}

/** The player holds the song to its end: it needs the network no more. */
function hasTheRest({ buffered, currentTime, duration }: HTMLMediaElement) {
  for (let i = 0; i < buffered.length; i++)
    if (buffered.start(i) <= currentTime && buffered.end(i) >= duration - 0.5) return true
  return false
}

/** The stream does not answer: plays what is stored, from the same position. True when that was said or done. */
export function _plPartialFallbackLocal(): boolean {
  const item = current()
  if (!item) return false
  const key = _plKey(item)
  const src = storedUrl(item)
  if (!src) {
    _plPartOnlineFail.add(key)
    const mb = Math.max(1, Math.round((item.file?.size ?? 0) / 1024 ** 2))
    setStatus(`⚠️ 在线源暂不可用；本机半截数据较大（${mb}MB），iPhone 上无法直读本地大文件——请联网后重试`)
    return true
  }
  if (_plPartOnlineFail.has(key)) return false
  _plPartOnlineFail.add(key)
  // A place that is not stored cannot be reached now: back to where the song left the stored part.
  const at = _plAudioEl().currentTime
  loadSource(src, at <= coveredOf(item, item._fullDur || __zvDur.get(key)) ? at : leftStored)
  _plPlayWithRetry(_plAudioEl())
  setStatus('📴 在线源不可用，改播本机已缓存的部分（缓存到哪听到哪），联网后会继续续传')
  return true
}

/** A request that hangs never fails: after 10 s without a sign of the song the stored part takes over. */
export function _plWatchPartialOnline(item: PlaylistItem) {
  clearTimeout(watchTimer)
  if (!item.partial || !item.file) return
  watchTimer = window.setTimeout(() => {
    const el = _plAudioEl()
    if (currentItem() === item && !playsStored() && el.readyState === 0) _plPartialFallbackLocal()
  }, WATCH_MS)
}

export function startPartial() {
  songChanging.on(() => {
    leftStored = 0
  })
  // Some devices stop at the end of the stored part without a word.
  let before = -1
  setInterval(() => {
    const el = _plAudioEl()
    const now = current() && playsStored() && !el.paused && !el.ended ? Math.floor(el.currentTime) : -1
    if (now >= 0 && now === before) _plPartialAutoUpgrade()
    before = now
  }, STALL_MS)
}
