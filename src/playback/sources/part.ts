import { hasSource, playerAudio, playsStored } from '../../audio/element'
import { setStatus } from '../../core/status/status'
import { _plKey } from '../../songs/key'
import type { PlaylistItem } from '../../songs/list'
import { __zvDur } from '../../storage/durations'
import { endsAt, reachOf } from '../../storage/part'
import { playerTime } from '../position'
import { askLibrary } from '../reach'
import { fromLibrary } from './library'
import type { Source } from './source'

// A song of a library of which a part is stored here (`storage/part`). It plays from the device as far as that reaches:
//
//   stored ── seek beyond it, or its end ──► streamed ── its library does not answer ──► stored, to its last second
//      ▲──────────── seek back into it ─────────┘ ▲──────────────── asked for more ──────────────┘
//
// More of it may come meanwhile, also the rest: each new address begins with what is here then. While anything streams,
// downloads wait: two of them on a narrow link would both stutter.

/** What hangs never fails: so long the stored part may stay silent, and a stream whose library was away. */
const STORED_MS = 6000
const AWAY_MS = 1000
/** So long before the end of the stored part its library is asked for the rest. */
const ASK_S = 10
/** Nobody misses less at the end of a song. */
const LEAST_S = 0.5

/** `stored`: how what is here plays. */
export function part(item: PlaylistItem, stored: Source): Source {
  const stream = fromLibrary(item)
  /** What the player has of the stored part; null while it streams. */
  let loaded: File | null = null
  /** The stream's first second, and where the user left the stored part for it. */
  let from = 0
  let left = 0
  /** Its library does not give it: the stored part is heard to its last second. */
  let alone = false
  let asked = false
  const reach = (file = item.file) => reachOf(item, file, alone)
  const isWhole = () => !item.partial && loaded === item.file
  const source: Source = {
    item,
    address(sec) {
      const { file = null } = item
      const here = sec < reach(file) ? stored.address(sec) : ''
      if (here) {
        loaded = file
        return here
      }
      from = sec
      if (loaded) {
        const at = Math.min(playerTime(), reach(loaded))
        const jumps = sec - at > 1
        left = jumps ? at : Number.POSITIVE_INFINITY
        if (jumps) setStatus('☁ 跳到未缓存区段：改走云端流播放（缓存已让路，播完这段会更快补缓存）')
      }
      loaded = null
      return stream.address(sec)
    },
    inLibrary: () => stream.address(0),
    // The player may take the stored part for a shorter song.
    length: () => (loaded && !isWhole() ? __zvDur.get(_plKey(item)) : 0),
    holds: (sec) =>
      loaded
        ? sec < Math.min(reach(loaded), playerAudio.duration || Number.POSITIVE_INFINITY)
        : sec >= reach(),
    isOver() {
      if (!loaded || isWhole()) return false
      const rest = reach(loaded) - playerAudio.currentTime
      if (rest < ASK_S && !asked) {
        asked = true
        void askLibrary(source).then(({ there, why }) => {
          alone = !there || !!why
        })
      }
      return rest <= 0 && !alone
    },
    next(heard) {
      if (!loaded || isWhole()) return null
      if (heard < reach(loaded)) endsAt(loaded, heard)
      return Math.abs(__zvDur.get(_plKey(item)) - heard) < LEAST_S ? null : heard
    },
    patience: () => (loaded ? (stored.patience?.() ?? STORED_MS) : alone ? AWAY_MS : stream.patience?.()),
    failed(silent) {
      if (!loaded) return stream.failed?.(silent)
      const { currentTime, readyState } = playerAudio
      const own = isWhole() || !readyState ? stored.failed?.(silent) : undefined
      if (own || isWhole()) return own
      // Cut off, some kinds end with an error; others say nothing at all without their end.
      endsAt(loaded, readyState ? currentTime : 0)
      return 'again'
    },
    without(at) {
      alone = true
      const end = reach()
      // A place that is not stored cannot be reached now: back to where the user left what is.
      const to = at < end ? at : at - from < 1 ? left : end
      return to < end ? to : null
    },
  }
  return source
}

/** Downloads pause while the player needs the network. */
export function _plDlShouldYield(): boolean {
  const el = playerAudio
  return !!el && !el.paused && !el.ended && hasSource() && !playsStored() && !hasTheRest(el)
}

/** The player holds the song to its end: it needs the network no more. */
export function hasTheRest({ buffered, currentTime, duration }: HTMLMediaElement) {
  for (let i = 0; i < buffered.length; i++)
    if (buffered.start(i) <= currentTime && buffered.end(i) >= duration - 0.5) return true
  return false
}
