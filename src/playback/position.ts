import { _plAudioEl } from './element'

// The song's own time: the same whether it plays whole, in pieces or from a cached part. Everything that shows,
// stores or changes the position uses these three.

/** Where the current song stands, in seconds. */
export const songTime = () => _plAudioEl().currentTime

/** Length of the current song in seconds, 0 while it is unknown. */
export function songLength() {
  const { duration } = _plAudioEl()
  return Number.isFinite(duration) ? duration : 0
}

/** Moves the current song to a second of it. */
export function seekTo(sec: number) {
  _plAudioEl().currentTime = Math.max(0, Math.min(sec, songLength() || sec))
}
