import { loadSource, onPlayer, playerAudio, playsStored } from '../audio/element'
import { Policy } from '../core/platform/platform'
import { _bc } from '../core/runlog/breadcrumbs'
import { _runLog, _runLogMirror } from '../core/runlog/runlog'
import { setStatus } from '../core/status/status'
import { _plIdx, currentItem, type PlaylistItem } from '../songs/list'
import { _plIsBigLocal } from '../storage/big_files'
import { _zvSkipBadNote, _zvSkipBadOn } from './auto_skip'
import { _oflRetry } from './failing'
import { _plPlay, _plPlayWithRetry } from './play'
import { setLeftAt } from './resume'
import { _plPartialFallbackLocal } from './sources/part'
import { _plBigAbsTime } from './sources/pieces'
import { _swStreamSeed, _swStreamUrl } from './sources/worker'

// The player reports an error. Each kind of source has its own next step, tried once; the song goes on where it stood.

const STREAK_MS = 60_000
const MANY = 3

/** The user, or the program for them, wants the song to sound. Not the same as `paused`, which every error sets. */
let wanted = false
/** Errors of sources on the network, counted in a window that begins with the first. */
let streak = { n: 0, since: 0 }

export function startErrors() {
  onPlayer('play', () => {
    wanted = true
  })
  onPlayer('pause', () => {
    wanted = false
  })
  // A change of sources may swallow the pause.
  onPlayer('loadstart', ({ paused }) => {
    wanted = !paused
  })
  onPlayer('playing', () => {
    streak.n = 0
  })
  onPlayer('error', failed)
  onPlayer('waiting', waits)
  for (const type of ['playing', 'pause', 'error'] as const) onPlayer(type, () => clearInterval(slow))
}

/** Browsers try a broken line for half a minute before they report it. */
const SLOW_MS = 5000
let slow = 0

/** The song needs data that is not there yet. */
function waits(el: HTMLAudioElement) {
  clearInterval(slow)
  const item = currentItem()
  if (el.paused || playsStored() || (item && useStored(item, el.currentTime))) return
  slow = window.setInterval(() => {
    if (
      el === playerAudio &&
      !el.paused &&
      !playsStored() &&
      el.readyState < HTMLMediaElement.HAVE_FUTURE_DATA
    )
      setStatus('◌ 网络较慢，正在缓冲…')
    else clearInterval(slow)
  }, SLOW_MS)
}

/** The song that streams was stored as a whole meanwhile: it goes on from there, without the network. */
function useStored(item: PlaylistItem, at: number) {
  if (!item.file || item.partial || /^http/i.test(item.url ?? '')) return false
  playAgain(item, 0, at)
  return true
}

function failed(el: HTMLAudioElement) {
  const { error, networkState, readyState } = el
  const detail = `code=${error?.code} ns=${networkState} rs=${readyState}`
  _bc(`event error ${detail}`)
  _runLog('err', `${detail} src=${el.src.slice(0, 80)}`)
  _runLogMirror()

  const item = currentItem()
  const at = item ? _plBigAbsTime(item) : 0
  if (item) setLeftAt(item, at)
  // A song that was only laid ready starts nothing. ▶ loads it anew.
  if (!wanted) return
  if (item && !playsStored() && (useStored(item, at) || _plPartialFallbackLocal())) return
  _zvSkipBadNote(el)
  if (!item) return remote()
  if (item._swStream && playsStored()) return streamFailed(item, at)
  if (item._big && _plIsBigLocal(item)) return pieceFailed(item, at)
  _oflRetry(item, at, 'error')
  if (item.partial) return
  if (!isLocal(item) && (item.online || /^https?:/i.test(item.url ?? ''))) remote()
  // With automatic skipping on, that one says which song it skips.
  else if (!_zvSkipBadOn) setStatus('⚠️ 这首歌的文件读不出来（可能已损坏）：建议删除后重新导入')
}

const isLocal = ({ file, lfKey, idbKey, opfKey, url }: PlaylistItem) =>
  !!(file || lfKey || idbKey || opfKey) || /^blob:/i.test(url ?? '')

/** Runs a next step a little later, unless another song or element has taken over. */
function soon(ms: number, item: PlaylistItem, step: () => void) {
  const el = playerAudio
  setTimeout(() => {
    if (currentItem() === item && playerAudio === el) step()
  }, ms)
}
const playAgain = (item: PlaylistItem, ms: number, at: number) =>
  soon(ms, item, () => _plPlay(_plIdx, { auto: true, at }))

/** The service worker did not deliver: it gets the song once more, then the player takes it the ordinary way. */
function streamFailed(item: PlaylistItem, at: number) {
  const stored = item.lfKey || (item.partial && Policy.bigFile === 'sw-stream')
  if (!item._swRetried && (stored || _swStreamSeed(item))) {
    item._swRetried = true
    _bc('swStream retry seed')
    return soon(250, item, () => {
      loadSource(_swStreamUrl(item), at)
      _plPlayWithRetry(playerAudio)
    })
  }
  _bc('swStream FAILED → fallback')
  Object.assign(item, { _swFail: true, _swStream: false, _swRetried: false })
  setStatus('◌ 流化不可用，已切换常规播放…')
  playAgain(item, 200, at)
}

/** A piece of a big file could not be read: once more with a fresh address. */
function pieceFailed(item: PlaylistItem, at: number) {
  const i = item._segIdx ?? 0
  if (item._segRetried) {
    item._segRetried = false
    _bc('seg blob error → give up')
    return setStatus('⚠️ 这首歌无法播放（本机数据读取失败）：可重新导入，或点「⬆️ 上传」到曲库后在线听')
  }
  item._segRetried = true
  URL.revokeObjectURL(item._segUrls?.[i] ?? '')
  delete item._segUrls?.[i]
  _bc(`seg blob error → retry seg=${i}`)
  setStatus('⚠️ 本机文件读取失败，正在重试…')
  playAgain(item, 300, at)
}

function remote() {
  if (Date.now() - streak.since > STREAK_MS) streak = { n: 0, since: Date.now() }
  if (++streak.n < MANY) return
  setStatus('⚠️ 音源连接不稳定：网络稍好后点播放重试（可先听本地音乐；频谱不受影响）')
  _runLog('err-streak', streak.n)
}
