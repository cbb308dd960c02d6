import { paintChosen } from '../../core/controls'
import { part } from '../../core/markup'
import { _TOUCH_DEV } from '../../core/platform/platform'
import { store, stored } from '../../core/store'
import { clamp } from '../../core/text'
import { songSec } from '../../lyrics/clock'
import type { LockSegment, LyricLine } from '../../lyrics/lyric_state'
import { songLength } from '../../playback/position'
import { currentKey } from '../../songs/list'

// The editor's time axis runs from top to bottom: which stretch of the song its track shows.

/** What a finger needs, or a mouse, in pixels: so large is each thing that can be taken or tapped, and none lies on
 *  another. */
export const HAND = _TOUCH_DEV ? 44 : 32
/** Of a line that is too close to its neighbours to be more than its words. */
export const DENSE_PX = 18

const SPAN = 'lv_span'
const SHORTEST = 10

export const view = {
  /** The song's second at the track's upper edge, and how many the track shows. */
  win: 0,
  span: 600,
  /** The axis moves with the song. */
  follow: true,
  /** The lyric whose lines can be changed. */
  sel: null as LockSegment | null,
}

export const trackHeight = () => part('#lvTrack').clientHeight || 1
export const secondsOf = (px: number) => (px / trackHeight()) * view.span

/** The song in the editor: its key, where it plays, and its length if that is known. */
export const song = { key: '', at: 0, length: 0 }
/** The editor shows what plays. */
export function watchSong() {
  song.key = currentKey()
  song.at = song.key ? songSec() : 0
  song.length = songLength()
}
/** The song's length; while nobody knows it, some minutes more than has played. */
export const length = () => song.length || Math.max(song.at + 300, 600)

export function setFollow(on: boolean) {
  view.follow = on
  paintChosen(part('#lvFollow'), on)
}

export function scrollTo(sec: number) {
  view.win = clamp(sec, 0, Math.max(0, length() - view.span))
}

/** The shortest and the longest stretch that the track may show. */
export const _lvSpanBounds = (dur = song.length || 600) => ({ lo: SHORTEST, hi: Math.max(dur, 120) })
type Bounds = ReturnType<typeof _lvSpanBounds>
/** The zoom rail is logarithmic: 0 at its top shows the least. */
export const _lvUToSpan = (u: number, { lo, hi }: Bounds) => lo * Math.max(1.0001, hi / lo) ** clamp(u, 0, 1)
export const _lvSpanToU = (span: number, { lo, hi }: Bounds) =>
  clamp(Math.log(span / lo) / Math.log(Math.max(1.0001, hi / lo)), 0, 1)

function lvFocusSec() {
  if (view.follow) return song.at
  return view.sel?.start ?? view.win + view.span / 2
}

/** `focus`: the second that stays at its place. */
export function lvSetSpan(wanted: number, focus = lvFocusSec()) {
  const { lo, hi } = _lvSpanBounds(length())
  const span = clamp(wanted, lo, hi)
  const share = clamp((focus - view.win) / view.span, 0, 1)
  view.span = span
  scrollTo(focus - share * span)
}
export const keepSpan = () => store(SPAN, String(view.span))

/** From one line to the next, on the average. */
export function secondsEach(lines: readonly LyricLine[]) {
  const sec = (lines.at(-1)?.time ?? 0) - (lines[0]?.time ?? 0)
  return sec > 0 ? sec / (lines.length - 1) : Number.POSITIVE_INFINITY
}

/** So many lines can be read at once. */
const READABLE = 18

/** The zoom that the user left, else one at which this lyric can be read. */
export function firstSpan(seg?: LockSegment) {
  const dur = length()
  const kept = Number(stored(SPAN))
  const fits = Math.max(120, Math.min(dur, 1.3 * (seg ? seg.end - seg.start : 120)))
  const lines = Math.min(READABLE, trackHeight() / DENSE_PX) * secondsEach(seg?.lines ?? [])
  const { lo, hi } = _lvSpanBounds(dur)
  view.span = clamp(kept >= SHORTEST ? kept : Math.min(fits, lines), lo, hi)
}
