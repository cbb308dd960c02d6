import { _plAudioEl, hasSource, playsStored } from '../audio/element'
import { songSeeked } from '../songs/events'
import { _plKey, currentItem } from '../songs/list'
import { _plIsBigLocal } from '../storage/big_files'
import { __zvDur } from '../storage/durations'
import { leftAt, setLeftAt } from './resume'
import { _plPartCachedTime, _plPartialSwitchSrc, _plPartOnlineFail } from './sources/part'
import { _plBigAbsTime, _plBigSegOfTime, _plBigSegStartTime, _plBigSwitchSeg } from './sources/pieces'

// The song's own time: the same whether it plays whole, in pieces or from a cached part. Everything that shows,
// stores or changes the position uses these three.

const sourceWorks = () => hasSource() && !_plAudioEl().error

/** Where the current song stands, in seconds. */
export function songTime() {
  const item = currentItem()
  if (!item) return _plAudioEl().currentTime
  if (sourceWorks()) return _plBigAbsTime(item)
  return leftAt?.item === item ? leftAt.sec : 0
}

/** Length of the current song in seconds, 0 while it is unknown. */
export function songLength() {
  const item = currentItem()
  if (item?._big && _plIsBigLocal(item)) return item._big.fullDur
  const { duration } = _plAudioEl()
  // A stored beginning may pass for a shorter song.
  if (item?.partial && item._fullDur && playsStored()) return item._fullDur
  if (duration > 0 && Number.isFinite(duration)) return duration
  return item ? __zvDur.get(_plKey(item)) : 0
}

/** Moves the current song to a second of it, into another piece or to its stream when need be. */
export function seekTo(sec: number) {
  const el = _plAudioEl()
  const item = currentItem()
  let to = Math.max(0, sec)
  if (item && !sourceWorks()) {
    setLeftAt(item, to)
    songSeeked()
    return
  }
  const playing = !el.paused || el.ended
  if (item?._big && _plIsBigLocal(item)) {
    const piece = _plBigSegOfTime(item, to)
    if (piece !== (item._segIdx ?? 0) && _plBigSwitchSeg(item, piece, to, playing)) return
    to = Math.max(0, to - _plBigSegStartTime(item, item._segIdx ?? 0))
  } else if (item?.partial && item.file && item.oid) {
    const covered = _plPartCachedTime(item)
    if (covered > 0) {
      const beyond = to > covered
      // The user wants to hear what only the stream has: it may work again.
      if (beyond) _plPartOnlineFail.delete(_plKey(item))
      if (_plPartialSwitchSrc(item, beyond ? 'online' : 'local', to, playing)) return
      if (playsStored()) to = Math.min(to, covered)
    }
  }
  el.currentTime = to
}
