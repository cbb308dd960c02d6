import { part } from '../../core/markup'
import { _TOUCH_DEV } from '../../core/platform/platform'
import { store, stored } from '../../core/store'
import { clamp } from '../../core/text'
import { songSec } from '../../lyrics/clock'
import type { LockSegment } from '../../lyrics/lyric_state'
import { songLength } from '../../playback/position'
import { currentItem } from '../../songs/list'

// The editor's time axis runs from top to bottom: which stretch of the song its track shows.

/** What a finger needs, or a mouse, in pixels: so large is each thing that can be taken or tapped, and none lies on
 *  another. */
export const HAND = _TOUCH_DEV ? 44 : 32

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
export const playhead = () => (currentItem() ? songSec() : 0)
/** The song's length; while nobody knows it, some minutes more than has played. */
export const length = () => songLength() || Math.max(playhead() + 300, 600)

export function setFollow(on: boolean) {
  view.follow = on
  const button = part('#lvFollow')
  button.classList.toggle('on', on)
  button.ariaPressed = String(on)
}

export function scrollTo(sec: number) {
  view.win = clamp(sec, 0, Math.max(0, length() - view.span))
}

/** The shortest and the longest stretch that the track may show. */
export const _lvSpanBounds = (dur = songLength() || 600) => ({ lo: SHORTEST, hi: Math.max(dur, 120) })
type Bounds = ReturnType<typeof _lvSpanBounds>
/** The zoom rail is logarithmic: 0 at its top shows the least. */
export const _lvUToSpan = (u: number, { lo, hi }: Bounds) => lo * Math.max(1.0001, hi / lo) ** clamp(u, 0, 1)
export const _lvSpanToU = (span: number, { lo, hi }: Bounds) =>
  clamp(Math.log(span / lo) / Math.log(Math.max(1.0001, hi / lo)), 0, 1)

function lvFocusSec() {
  if (view.follow) return playhead()
  return view.sel?.start ?? view.win + view.span / 2
}

/** `focus`: the second that stays at its place. */
export function lvSetSpan(wanted: number, focus = lvFocusSec()) {
  const { lo, hi } = _lvSpanBounds(length())
  const span = clamp(wanted, lo, hi)
  const share = clamp((focus - view.win) / view.span, 0, 1)
  view.span = span
  scrollTo(focus - share * span)
  keepSpan()
}
export const keepSpan = () => store(SPAN, String(view.span))

/** The zoom that the user left, else one that shows this lyric with some room. */
export function firstSpan(seg?: LockSegment) {
  const dur = length()
  const kept = Number(stored(SPAN))
  const fits = 1.3 * (seg ? seg.end - seg.start : 120)
  view.span =
    kept >= SHORTEST ? clamp(kept, SHORTEST, Math.max(dur, 120)) : Math.max(120, Math.min(dur, fits))
}
