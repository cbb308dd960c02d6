import { _plKey, currentItem } from '../playback/list'
import { keepLyricSec } from './clock'
import type { LyricLine } from './lyric_state'

/** One lyric that is locked to a stretch of a song, from `start` to `end` in song seconds, both included. */
export interface LockSegment {
  start: number
  end: number
  title: string
  artist: string
  source: string
  lines: LyricLine[]
  /** Lyric second at `start`. */
  alignOffsetSec: number
}

/** All locks of one song. */
export interface LockRecord {
  segments: LockSegment[]
  /** Last change, epoch milliseconds; missing counts as 0. */
  updatedAt?: number
}

/** The user's own choice of a lyric, which no lock replaces until it has played out. It counts from `anchorTime` in
 *  the song, where the lyric stood at `anchorLyricSec`. */
export type ManualOverride = {
  anchorTime: number
  anchorLyricSec: number
} & (
  | { kind: 'lock'; seg: LockSegment }
  /** `cid`: the chosen version, or "__lookup__" while a typed search has not answered. `applied`: a lyric has come. */
  | { kind: 'search'; cid: string; applied?: boolean }
)

/** What times the lyric while the player is the source: the override, else the segment in force. */
export let _plManual: ManualOverride | null = null
export let _plLockActive: LockSegment | null = null

/** Lines that stay on screen go on from where they are. */
export function setManual(override: ManualOverride | null) {
  if (!override && _plManual) keepLyricSec()
  _plManual = override
}
export function setLockActive(seg: LockSegment | null) {
  if (!seg && _plLockActive) keepLyricSec()
  _plLockActive = seg
}

/** Every song's locks, by its key. */
export const _plLocks = new Map<string, LockRecord>()
/** Those of the song that plays. */
export function _plCurLocks(): LockRecord | null {
  const item = currentItem()
  return (item && _plLocks.get(_plKey(item))) ?? null
}
