import { _hapt } from '../../core/haptics'
import { hold } from '../../core/long_press'
import { part } from '../../core/markup'
import { _rotRect, _rotXY } from '../../core/page'
import { setStatus } from '../../core/status/status'
import { clamp } from '../../core/text'
import { _plLocksSave } from '../../lyrics/locks'
import type { LockSegment } from '../../lyrics/lyric_state'
import {
  _lvSpanBounds,
  _lvSpanToU,
  _lvUToSpan,
  keepSpan,
  length,
  lvSetSpan,
  scrollTo,
  secondsOf,
  setFollow,
  view,
} from './axis'
import {
  type Block,
  blockOf,
  isSecondClick,
  layBlock,
  linesChanged,
  lvSetSel,
  type Row,
  reach,
  roomOf,
  rowOf,
} from './blocks'

// What fingers and mice do on the editor's page. Only the way up or down counts.

const SLACK = 6
/** A finger that stays for so long takes what lies under it. */
const HOLD_MS = 350
const SHORTEST = 2

/** What moves under a finger. `dy`: the way from where it was pressed, in pixels. */
interface Drag {
  move(dy: number): void
  /** The finger has left, or the system has taken it away. */
  end?(): void
}
/** What answers taps by itself. */
const OWN = 'button, input:focus'

interface Press {
  tap?(): void
  drag(): Drag
  /** Begins when the finger has not moved for a moment. */
  held?: (() => Drag) | undefined
}

/** Follows one finger from its press to its end. */
function follow(e: PointerEvent, el: HTMLElement, { tap, drag, held }: Press, slack = SLACK) {
  const from = _rotXY(e).y
  const stop = new AbortController()
  let now: Drag | undefined
  const take = () => {
    _hapt(12)
    now = held?.()
  }
  const letGo = held && hold(e, HOLD_MS, take)
  try {
    if (!(e.target as Element).closest(OWN)) el.setPointerCapture(e.pointerId)
  } catch {}
  const on = (type: 'pointermove' | 'pointerup' | 'pointercancel', run: (e: PointerEvent) => void) =>
    el.addEventListener(type, (e2) => e2.pointerId === e.pointerId && run(e2), { signal: stop.signal })
  on('pointermove', (at) => {
    const dy = _rotXY(at).y - from
    if (!now && Math.abs(dy) < slack) return
    letGo?.()
    now ??= drag()
    now.move(dy)
  })
  const end = () => {
    stop.abort()
    letGo?.()
    now?.end?.()
  }
  on('pointercancel', end)
  on('pointerup', () => {
    end()
    if (!now) tap?.()
  })
}

/** Moves the axis under the finger. */
function pan(): Drag {
  const from = view.win
  setFollow(false)
  return { move: (dy) => scrollTo(from - secondsOf(dy)) }
}

/** Gives a line of the selected lyric another time. */
function dragLine(block: Block, { line, el }: Row): Drag {
  const { seg } = block
  const { end, alignOffsetSec = 0 } = seg
  const from = line.time
  // A text and its translation stay together.
  const together = block.rows.filter((other) => other.line.time === from)
  const times = seg.lines.map(({ time }) => time)
  const before = Math.max(0, ...times.filter((time) => time < from)) + 0.05
  const after = Math.min(...times.filter((time) => time > from)) - 0.05
  // Nor does it leave its lyric at the top, where it would be cut off.
  const least = Math.max(before, Math.min(from, alignOffsetSec))
  const look = (on: boolean) => {
    for (const row of together) row.el.classList.toggle('dragging', on)
  }
  part('input', el).blur()
  look(true)
  return {
    move(dy) {
      const wanted = from + secondsOf(dy)
      const time =
        after < Number.POSITIVE_INFINITY
          ? Math.max(least, Math.min(after, wanted))
          : reach(seg, wanted, least, end)
      for (const row of together) row.line.time = Number(time.toFixed(2))
      block.laid = ''
      layBlock(block)
    },
    end() {
      look(false)
      if (line.time !== from) linesChanged(block)
    },
  }
}

function settle(block: Block) {
  const { seg, key } = block
  const rounded = (sec: number) => Number(sec.toFixed(2))
  seg.start = rounded(seg.start)
  seg.end = rounded(seg.end)
  seg.alignOffsetSec = rounded(seg.alignOffsetSec || 0)
  layBlock(block)
  _plLocksSave(key)
}

const CUT = {
  top: '✂️ 顶部歌词已截断，往回拖可恢复',
  bottom: '✂️ 底部歌词已截断，往回拖可恢复',
}

function dragEdge(block: Block, isTop: boolean): Drag {
  const { seg, rows } = block
  const { start, end, alignOffsetSec = 0 } = seg
  const { min, max } = roomOf(seg)
  const inSight = () => rows.filter(({ el }) => !el.hidden).length
  const before = inSight()
  let told = false
  return {
    move(dy) {
      const sec = secondsOf(dy)
      if (isTop) {
        seg.start = Math.max(min, Math.min(start + sec, seg.end - SHORTEST))
        // The lines keep their places in the song.
        seg.alignOffsetSec = alignOffsetSec + seg.start - start
      } else seg.end = Math.min(max, Math.max(end + sec, seg.start + SHORTEST))
      layBlock(block)
      const cuts = inSight() < before
      if (cuts && !told) setStatus(CUT[isTop ? 'top' : 'bottom'])
      told = cuts
    },
    end: () => settle(block),
  }
}

/** Where a lyric lies that is moved by so many seconds. Its lines always go all the way. Against a neighbour its block
 *  stops, and what leaves it is cut off; on the way back that comes out first, and then the block leaves its neighbour. */
export function movedBy(
  {
    start,
    end,
    alignOffsetSec: off = 0,
    lines,
  }: Pick<LockSegment, 'start' | 'end' | 'alignOffsetSec' | 'lines'>,
  sec: number,
  { min, max }: { min: number; max: number },
) {
  const size = end - start
  const hi = Math.max(max - size, min)
  // What comes out at the top must not push out as much at the other end.
  const free = size + off - (lines.at(-1)?.time ?? 0)
  const cutTop = start <= min + 0.01 ? Math.max(0, Math.min(off, free)) : 0
  const cutBottom = start >= hi - 0.01 ? Math.max(0, -off) : 0
  const back = clamp(sec, -cutBottom, cutTop)
  const raw = start + sec - back
  const from = clamp(raw, min, hi)
  const cut = raw < min - 0.001 ? 'top' : raw > hi + 0.001 ? 'bottom' : ''
  return { start: from, end: from + size, alignOffsetSec: off - back + from - raw, cut } as const
}

function dragBlock(block: Block): Drag {
  const { seg, el } = block
  const before = { ...seg }
  const room = roomOf(seg)
  let told = ''
  el.classList.add('grabbing')
  return {
    move(dy) {
      const { cut, ...place } = movedBy(before, secondsOf(dy), room)
      Object.assign(seg, place)
      if (cut && !told.includes(cut)) setStatus(CUT[cut])
      told = cut && told + cut
      layBlock(block)
    },
    end() {
      el.classList.remove('grabbing')
      if (seg.start !== before.start || seg.alignOffsetSec !== before.alignOffsetSec) settle(block)
    },
  }
}

/** What lies under a finger: what a tap does there, and what can be moved. A finger takes a `grip` at once, and anything
 *  else after a moment, or people who scroll would change their lyrics. */
function under(e: PointerEvent): { tap?(): void; drag?(): Drag; grip?: boolean } {
  const target = e.target as Element
  const block = blockOf(target)
  const at = view.win + secondsOf(_rotXY(e).y - _rotRect(part('#lvTrack').getBoundingClientRect()).top)
  const leave = () => {
    if (isSecondClick(e)) return
    setFollow(false)
    lvSetSel(null)
  }
  if (!block) return { tap: leave }
  if (target.matches('.lv-edge')) return { drag: () => dragEdge(block, target.matches('.t')), grip: true }
  if (block.seg !== view.sel) return { tap: () => lvSetSel(block.seg, at) }
  const row = rowOf(block, target)
  if (!row) return { tap: leave, drag: () => dragBlock(block), grip: !!target.closest('.lv-head') }
  const write = () => {
    const input = part<HTMLInputElement>('input', row.el)
    input.focus({ preventScroll: true })
    input.setSelectionRange(input.value.length, input.value.length)
  }
  return { tap: write, drag: () => dragLine(block, row), grip: target.matches('.lv-line-t') }
}

function pressTrack(e: PointerEvent) {
  if (e.button > 0) return
  const target = e.target as HTMLElement
  const byFinger = e.pointerType === 'touch'
  const track = part('#lvTrack')
  if (target.closest(OWN)) {
    if (byFinger) follow(e, track, { drag: pan })
    return
  }
  e.preventDefault()
  const { tap, drag, grip } = under(e)
  follow(e, track, {
    ...(tap && { tap }),
    drag: drag && (grip || !byFinger) ? drag : pan,
    held: byFinger && !grip ? drag : undefined,
  })
}

function pressScrollbar(e: PointerEvent) {
  e.stopPropagation()
  e.preventDefault()
  setFollow(false)
  const bar = part('#lvScrollbar')
  const thumb = part('#lvSbThumb')
  if (!thumb.contains(e.target as Node)) {
    const { top, height } = _rotRect(bar.getBoundingClientRect())
    return scrollTo(((_rotXY(e).y - top) / (height || 1)) * length() - view.span / 2)
  }
  const from = view.win
  const way = Math.max(1, bar.clientHeight - thumb.offsetHeight)
  const move = (dy: number) => scrollTo(from + (dy / way) * Math.max(0.001, length() - view.span))
  follow(e, bar, { drag: () => ({ move }) }, 0)
}

function pressZoom(e: PointerEvent) {
  e.stopPropagation()
  e.preventDefault()
  setFollow(false)
  const rail = part('#lvZoomBar')
  const bounds = _lvSpanBounds()
  const from = _lvSpanToU(view.span, bounds)
  const move = (dy: number) => lvSetSpan(_lvUToSpan(from + dy / Math.max(1, rail.clientHeight), bounds))
  follow(e, rail, { drag: () => ({ move, end: keepSpan }) }, 0)
}

/** `leave`: a tap on the picture beside the panel. */
export function startGestures(leave: () => void) {
  const track = part('#lvTrack')
  track.addEventListener('pointerdown', pressTrack)
  // A line keeps the focus while its ✕ is pressed: without it that would be gone.
  track.addEventListener('mousedown', (e) => (e.target as Element).closest('button') && e.preventDefault())
  // A finger that stays has taken something.
  track.addEventListener('contextmenu', (e) => {
    if ((e as PointerEvent).pointerType === 'touch' && !(e.target as Element).matches('input:focus'))
      e.preventDefault()
  })
  part('#lvScrollbar').addEventListener('pointerdown', pressScrollbar)
  part('#lvZoomBar').addEventListener('pointerdown', pressZoom)
  const zone = part('#lvScrollZone')
  let panned = false
  zone.addEventListener('pointerdown', (e) => {
    panned = false
    const drag = () => {
      panned = true
      return pan()
    }
    follow(e, zone, { drag }, 8)
  })
  // Left any earlier, the click would reach what lies beneath.
  zone.addEventListener('click', () => panned || leave())
  track.addEventListener(
    'wheel',
    (e) => {
      if (e.ctrlKey) return // zooms the page
      e.preventDefault()
      setFollow(false)
      scrollTo(view.win + secondsOf(e.deltaY))
    },
    { passive: false },
  )
}
