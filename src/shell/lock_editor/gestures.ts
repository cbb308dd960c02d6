import { part } from '../../core/markup'
import { _rotRect, _rotXY } from '../../core/page'
import { setStatus } from '../../core/status/status'
import { clamp, leFmt } from '../../core/text'
import { _plLockActive } from '../../lyrics/clock'
import { _plSuppressSync } from '../../lyrics/lock_monitor'
import { _plLocksSave } from '../../lyrics/locks'
import { type LockSegment, shiftLyrics } from '../../lyrics/lyric_state'
import { songLength } from '../../playback/position'
import {
  _lvSpanBounds,
  _lvSpanToU,
  _lvUToSpan,
  length,
  lvSetSpan,
  scrollTo,
  setFollow,
  trackHeight,
  view,
} from './axis'
import { type Block, blockOf, layBlock, linesChanged, lvSetSel, rowOf, segments } from './blocks'

// What fingers and mice do on the editor's page. Only the way up or down counts.

const SLACK = 6
const SHORTEST = 2

interface Gesture {
  /** `dy`: the way from where it began, in pixels; `far`: it has once been more than a tap. */
  move(dy: number, far: boolean): void
  /** `far`: it was more than a tap. Not called when the system takes the finger away, unless `lost` is missing. */
  end?(far: boolean): void
  lost?(): void
}

/** Follows one finger from its press to its end. */
function follow(e: PointerEvent, el: HTMLElement, { move, end, lost }: Gesture, slack = SLACK) {
  const from = _rotXY(e).y
  const stop = new AbortController()
  const { signal } = stop
  let far = false
  try {
    el.setPointerCapture(e.pointerId)
  } catch {}
  const mine = (other: PointerEvent) => other.pointerId === e.pointerId
  el.addEventListener(
    'pointermove',
    (now) => {
      if (!mine(now)) return
      const dy = _rotXY(now).y - from
      far ||= Math.abs(dy) >= slack
      move(dy, far)
    },
    { signal },
  )
  el.addEventListener(
    'pointerup',
    (now) => {
      if (!mine(now)) return
      stop.abort()
      end?.(far)
    },
    { signal },
  )
  el.addEventListener(
    'pointercancel',
    (now) => {
      if (!mine(now)) return
      stop.abort()
      if (lost) lost()
      else end?.(far)
    },
    { signal },
  )
}

const secondsOf = (px: number) => (px / trackHeight()) * view.span

/** Moves the axis under the finger. */
function pan(): Gesture['move'] {
  const from = view.win
  return (dy) => scrollTo(from - secondsOf(dy))
}

/** The rows of the selected lyric get another time; a tap writes in them. */
function dragLine(e: PointerEvent, block: Block, row: NonNullable<ReturnType<typeof rowOf>>) {
  const { seg } = block
  const { line } = row
  const input = part<HTMLInputElement>('input', row.el)
  const from = line.time
  // A text and its translation stay together.
  const together = block.rows.filter((other) => other.line.time === from)
  const times = seg.lines.map(({ time }) => time)
  const before = Math.max(0, ...times.filter((time) => time < from))
  const after = Math.min(Number.POSITIVE_INFINITY, ...times.filter((time) => time > from))
  const box = part('.lv-lines', block.el)
  const look = (on: boolean) => {
    box.classList.toggle('ovf', on)
    for (const { el } of together) el.classList.toggle('dragging', on)
  }
  follow(e, part('#lvTrack'), {
    move(dy, far) {
      if (!far) return
      if (!row.el.matches('.dragging')) {
        input.blur()
        look(true)
      }
      const time = Math.max(before + 0.05, Math.min(after - 0.05, from + secondsOf(dy)))
      for (const other of together) {
        other.line.time = Math.max(0, Number(time.toFixed(2)))
        other.el.style.translate = `0 ${dy}px`
      }
      part('.lv-line-t', (together[0] ?? row).el).textContent = leFmt(
        seg.start + line.time - (seg.alignOffsetSec || 0),
      )
    },
    end(far) {
      look(false)
      if (far) return linesChanged(block)
      input.focus({ preventScroll: true })
      input.setSelectionRange(input.value.length, input.value.length)
    },
    lost: () => linesChanged(block),
  })
}

/** The room between the neighbours, as it is when a drag begins. */
function roomOf(seg: LockSegment) {
  const others = segments().filter((other) => other !== seg)
  const min = Math.max(0, ...others.filter(({ end }) => end <= seg.start).map(({ end }) => end))
  const dur = songLength() || Number.POSITIVE_INFINITY
  const max = Math.min(dur, ...others.filter(({ start }) => start >= seg.end).map(({ start }) => start))
  return { min, max }
}

/** The lyric on screen moves with the edit. */
function changed(block: Block) {
  if (block.seg === _plLockActive) shiftLyrics(block.seg.alignOffsetSec || 0)
  layBlock(block)
}

function settle(block: Block) {
  const { seg, key } = block
  const rounded = (sec: number) => Number(sec.toFixed(2))
  seg.start = rounded(seg.start)
  seg.end = rounded(seg.end)
  seg.alignOffsetSec = rounded(seg.alignOffsetSec || 0)
  changed(block)
  _plLocksSave(key)
  _plSuppressSync(true)
}

function dragEdge(e: PointerEvent, block: Block, isTop: boolean) {
  const { seg } = block
  const { start, end, alignOffsetSec = 0 } = seg
  const { min, max } = roomOf(seg)
  follow(e, part('#lvTrack'), {
    move(dy) {
      const sec = secondsOf(dy)
      if (isTop) {
        seg.start = Math.max(min, Math.min(start + sec, seg.end - SHORTEST))
        // The lines keep their places in the song.
        seg.alignOffsetSec = alignOffsetSec + seg.start - start
      } else seg.end = Math.min(max, Math.max(end + sec, seg.start + SHORTEST))
      changed(block)
    },
    end: () => settle(block),
  })
}

/** Where a lyric lies that is moved by so many seconds. Against a neighbour its block stops, and the lines run on: what
 *  leaves the block is cut off, until it is pulled back. */
export function movedBy(
  { start, end, alignOffsetSec: off = 0 }: Pick<LockSegment, 'start' | 'end' | 'alignOffsetSec'>,
  sec: number,
  { min, max }: { min: number; max: number },
) {
  const size = end - start
  const raw = start + sec
  const hi = Math.max(max - size, min)
  const at = (from: number, offset: number, cut: '' | 'top' | 'bottom' = '') => ({
    start: from,
    end: from + size,
    alignOffsetSec: offset,
    cut,
  })
  if (raw < min - 0.001) return at(min, off + min - raw, 'top')
  if (raw > hi + 0.001) return at(hi, off - (raw - hi), 'bottom')
  if (start <= min + 0.01 && off > 0) return at(raw, Math.max(0, off + start - raw))
  if (start >= hi - 0.01 && off < 0) return at(raw, Math.min(0, off + start - raw))
  return at(clamp(raw, min, hi), off)
}

const CUT = {
  top: '✂️ 顶部歌词已截断，往回拖可恢复',
  bottom: '✂️ 底部歌词已截断，往回拖可恢复',
}

function dragBlock(e: PointerEvent, block: Block) {
  const { seg, el } = block
  const before = { ...seg }
  const room = roomOf(seg)
  let told = ''
  el.classList.add('grabbing')
  follow(
    e,
    part('#lvTrack'),
    {
      move(dy, far) {
        if (!far) return
        const { cut, ...place } = movedBy(before, secondsOf(dy), room)
        Object.assign(seg, place)
        if (cut && !told.includes(cut)) setStatus(CUT[cut])
        told = cut && told + cut
        changed(block)
      },
      end(far) {
        el.classList.remove('grabbing')
        if (far) settle(block)
        else lvSetSel(null)
      },
    },
    // A tap takes the selection away; fingers tremble.
    4,
  )
}

function pressTrack(e: PointerEvent) {
  const target = e.target as HTMLElement
  if (e.button > 0 || target.closest('.lv-del, .lv-line-del')) return
  const block = blockOf(target)
  if (!block) {
    // Beside the blocks.
    setFollow(false)
    return follow(e, part('#lvTrack'), { move: pan(), end: (far) => far || lvSetSel(null) })
  }
  const row = rowOf(block, target)
  // In the text that is being written, the finger places the cursor.
  if (target === document.activeElement && target.matches('input')) return
  e.preventDefault()
  if (target.matches('.lv-edge')) dragEdge(e, block, target.matches('.t'))
  else if (row?.el.matches('.ed')) dragLine(e, block, row)
  else if (block.seg === view.sel) dragBlock(e, block)
  else {
    const move = pan()
    const begin = (dy: number, far: boolean) => {
      if (far && view.follow) setFollow(false)
      if (far) move(dy, far)
    }
    follow(e, part('#lvTrack'), { move: begin, end: (far) => far || lvSetSel(block.seg) })
  }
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
  follow(e, bar, { move: (dy) => scrollTo(from + (dy / way) * Math.max(0.001, length() - view.span)) })
}

function pressZoom(e: PointerEvent) {
  e.stopPropagation()
  e.preventDefault()
  setFollow(false)
  const rail = part('#lvZoomBar')
  const bounds = _lvSpanBounds()
  const from = _lvSpanToU(view.span, bounds)
  follow(e, rail, { move: (dy) => lvSetSpan(_lvUToSpan(from + dy / Math.max(1, rail.clientHeight), bounds)) })
}

/** `leave`: a tap on the picture beside the panel. */
export function startGestures(leave: () => void) {
  const track = part('#lvTrack')
  track.addEventListener('pointerdown', pressTrack)
  part('#lvScrollbar').addEventListener('pointerdown', pressScrollbar)
  part('#lvZoomBar').addEventListener('pointerdown', pressZoom)
  const zone = part('#lvScrollZone')
  let panned = false
  const end = (far: boolean) => {
    panned = far
  }
  zone.addEventListener('pointerdown', (e) => {
    setFollow(false)
    follow(e, zone, { move: pan(), end }, 8)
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
