import { setText } from '../../core/controls'
import { _hapt } from '../../core/haptics'
import { part } from '../../core/markup'
import { _rotRect, _rotXY } from '../../core/page'
import { clamp } from '../../core/text'
import { _plKey } from '../../songs/key'
import { _plCurKeys, _plTab, listEl, setDragging, setOrder, type Tab } from '../list_state'
import { panelToggled } from '../panel/panel'
import { endDragging, listDrawn, listRows } from '../render'
import { _plSelected, _plSelMode } from '../selection'
import type { ViewRow } from '../views'
import { saveOrder } from './order'

// A handle takes its row through the list, or all selected rows as one block:
//
//   finger ──► the row in hand lies over the list and follows
//          └─► 0.6 of a row further ──► the block gives up its place for the next one, and the rows that it passes slide
//          └─► near an edge ──► the list scrolls; at the very edge the block goes to the end of the list
//
// Only a copy of the rows changes, and the list shows that. Dropped, it becomes the order of the tab.

const SLOT = 0.6
const BAND = { scroll: 56, snap: 8 }
/** How far the list scrolls in a sixtieth of a second. */
const STEP = { perPx: 0.22, least: 2, most: 12 }
const SLIDE_MS = 180
const DROP_MS = 220
const PULSE_MS = 420
const SPARE = 4

interface Drag {
  tab: Tab
  anchor: ViewRow
  /** Where the row was taken, below its upper edge. */
  grab: number
  /** The finger, below the list's upper edge. */
  y: number
  /** The rows that move together, and all others. */
  block: readonly ViewRow[]
  rest: readonly ViewRow[]
  /** How many of the others stand before the block. */
  at: number
  /** -1 up, 1 down, 0 not known yet. */
  dir: number
  edge: 'snap-top' | 'snap-bot' | ''
  /** The row in hand, the line and the number that tell its place. */
  el: HTMLElement
  line: HTMLElement
  badge: HTMLElement
  frame: number
  /** When the last frame came, ms, and the part of a pixel that the list has yet to scroll. */
  last: number
  part: number
  end: AbortController
}
let drag: Drag | null = null
let pulse = 0

function made(name: string) {
  const el = document.createElement('div')
  el.className = name
  el.ariaHidden = 'true'
  return el
}

function begin(e: PointerEvent) {
  const el = (e.target as Element).closest<HTMLElement>('.pl-item')
  const hit = el && listRows.rowOf(el)
  if (drag || !hit || !_plSelMode || e.button > 0) return
  e.preventDefault()
  e.stopPropagation()
  const rows = listRows.rows()
  const { row: anchor, index } = hit
  const selected = (row: ViewRow) => _plSelected.has(_plKey(row.it))
  const mine = selected(anchor) ? selected : (row: ViewRow) => row === anchor
  const list = listEl()
  const place = (one: Element) => _rotRect(one.getBoundingClientRect())
  const { y } = _rotXY(e)

  const inHand = el.cloneNode(true) as HTMLElement
  inHand.classList.add('dragging')
  inHand.ariaHidden = 'true'
  inHand.style.left = `${listRows.body.offsetLeft}px`
  inHand.style.width = `${listRows.body.offsetWidth}px`
  const end = new AbortController()
  drag = {
    tab: _plTab,
    anchor,
    grab: y - place(el).top,
    y: y - place(list).top,
    block: rows.filter(mine),
    rest: rows.filter((row) => !mine(row)),
    at: rows.slice(0, index).filter((row) => !mine(row)).length,
    dir: 0,
    edge: '',
    el: inHand,
    line: made('pl-drop-line'),
    badge: made('pl-drop-no num'),
    frame: 0,
    last: 0,
    part: 0,
    end,
  }
  setDragging(true)
  list.after(inHand)
  list.append(drag.line, drag.badge)
  document.documentElement.classList.add('pl-sorting')
  part('#plMoveBar').classList.add('mv-hide')
  part('#plMoveBar').inert = true

  // The row itself may leave the page; the list stays.
  try {
    list.setPointerCapture(e.pointerId)
  } catch {}
  const { signal } = end
  const options = { capture: true, signal }
  addEventListener('pointermove', (move) => move.pointerId === e.pointerId && follow(move), options)
  for (const type of ['pointerup', 'pointercancel'] as const)
    addEventListener(type, (up) => up.pointerId === e.pointerId && drop(), options)
  list.addEventListener('scroll', wake, { signal })
  signal.addEventListener('abort', listDrawn.on(markPlace))
  markPlace()
  paint(drag)
}

function follow(e: PointerEvent) {
  if (!drag) return
  const y = _rotXY(e).y - _rotRect(listEl().getBoundingClientRect()).top
  if (Math.abs(y - drag.y) >= 0.5) drag.dir = Math.sign(y - drag.y)
  drag.y = y
  hop(drag)
  snap(drag)
  paint(drag)
  wake()
}

const wake = () => {
  if (drag) drag.frame ||= requestAnimationFrame(frame)
}
/** Goes on while something changes. */
function frame(now: number) {
  if (!drag) return
  drag.frame = 0
  const passed = Math.min(50, now - drag.last)
  drag.last = now
  const changes = [autoScroll(drag, passed), hop(drag), snap(drag)]
  paint(drag)
  if (changes.includes(true)) wake()
}

function autoScroll(d: Drag, passed: number) {
  const list = listEl()
  const over = [BAND.scroll - d.y, d.y - list.clientHeight + BAND.scroll] as const
  const dir = over[0] > 0 ? -1 : over[1] > 0 ? 1 : 0
  if (!dir) return false
  const before = list.scrollTop
  d.part += (dir * clamp(Math.max(...over) * STEP.perPx, STEP.least, STEP.most) * passed * 60) / 1000
  const whole = Math.trunc(d.part)
  d.part -= whole
  list.scrollTop += whole
  if (whole && list.scrollTop === before) return false
  d.dir = dir
  return true
}

/** The index of the row in hand. */
const place = ({ at, block, anchor }: Drag) => at + block.indexOf(anchor)
/** The upper edge of a place, below the list's own. */
const topOf = (index: number) => listRows.body.offsetTop + index * listRows.pitch - listEl().scrollTop

/** The block takes the place over which the row in hand is. */
function hop(d: Drag) {
  const { pitch } = listRows
  const way = (d.y - d.grab - topOf(place(d))) / pitch
  if (Math.abs(way) < SLOT) return false
  const steps = Math.sign(way) * (Math.floor(Math.abs(way) - SLOT) + 1)
  const at = clamp(d.at + steps, 0, d.rest.length)
  if (at === d.at) return false
  d.at = at
  show(d)
  _hapt(5)
  return true
}

/** At the very edge the block goes to the end of the list at once: a long one would take minutes. */
function snap(d: Drag) {
  const list = listEl()
  const edge =
    d.y <= BAND.snap ? 'snap-top' : d.y >= list.clientHeight - BAND.snap ? 'snap-bot' : ('' as const)
  const fresh = edge !== d.edge
  d.edge = edge
  if (!edge || listRows.rows().length < 2) return false
  if (fresh) snapPulse(edge)
  const at = edge === 'snap-top' ? 0 : d.rest.length
  if (d.at === at) return false
  d.at = at
  list.scrollTop = at ? list.scrollHeight : 0
  show(d)
  _hapt([3, 24, 6])
  return true
}

function snapPulse(edge: Drag['edge']) {
  const list = listEl()
  clearTimeout(pulse)
  list.classList.remove('snap-top', 'snap-bot')
  if (!edge) return
  void list.offsetWidth // the same edge may light up twice
  list.classList.add(edge)
  pulse = window.setTimeout(snapPulse, PULSE_MS, '')
}

/** Shows the rows in their new order. They slide there from their old places. */
function show(d: Drag) {
  const before = listRows.rows()
  listRows.reorder([...d.rest.slice(0, d.at), ...d.block, ...d.rest.slice(d.at)])
  const far = listEl().clientHeight
  for (const { el, row, index } of listRows.inPage()) {
    const way = (before.indexOf(row) - index) * listRows.pitch
    if (way && row !== d.anchor) _plDragShift(el, clamp(way, -far, far), SLIDE_MS)
  }
  markPlace()
}

/** Lets a row slide to its place from so many pixels below it. */
const _plDragShift = (el: HTMLElement, px: number, duration: number, more: Keyframe = {}) =>
  el.animate(
    [
      { transform: `translateY(${px.toFixed(1)}px)`, ...more },
      { transform: 'none', ...more },
    ],
    {
      duration,
      easing: 'cubic-bezier(0.22, 0.8, 0.24, 1)',
      composite: 'add', // it may still slide from the place before
    },
  )

function markPlace() {
  for (const { el, row } of listRows.inPage()) el.classList.toggle('in-hand', row === drag?.anchor)
}

/** The row in hand follows the finger, as far as its block can go within the list. */
function paint(d: Drag) {
  const room = listEl().clientHeight
  const { pitch } = listRows
  const own = topOf(place(d))
  const [first, end] = [topOf(d.at), topOf(d.at + d.block.length)]
  // A block that is not wholly in sight sets no bounds.
  const whole = first >= 0 && end <= room
  const least = SPARE + (whole ? own - first : 0)
  const most = room - SPARE - (whole ? end - own : pitch)
  const top = clamp(d.y - d.grab, Math.min(least, most), most)
  d.el.style.transform = `translateY(${top.toFixed(1)}px) scale(1.015)`

  const after = d.dir < 0 ? d.at + d.block.length : d.at
  const line = `${Math.round(topOf(after) + listEl().scrollTop - 1)}px`
  const from = d.at + 1
  const to = d.at + d.block.length
  const text = `第 ${from === to ? from : `${from}–${to}`} 位`
  for (const el of [d.line, d.badge]) {
    el.style.top = line
    el.classList.toggle('on', d.dir !== 0)
  }
  setText(d.badge, text)
}

function drop() {
  if (!drag) return
  const d = drag
  drag = null
  cancelAnimationFrame(d.frame)
  d.end.abort()
  snapPulse('')
  const from = _rotRect(d.el.getBoundingClientRect()).top
  for (const el of [d.el, d.line, d.badge]) el.remove()
  document.documentElement.classList.remove('pl-sorting')
  part('#plMoveBar').classList.remove('mv-hide')
  markPlace()

  const keys = listRows.rows().map(({ it }) => _plKey(it))
  // A mere touch of the handle gives the tab no order of its own.
  if (keys.some((key, i) => key !== _plCurKeys[i])) {
    setOrder(d.tab, keys)
    saveOrder(d.tab)
  }
  endDragging()
  const row = listRows.reveal(_plCurKeys.indexOf(_plKey(d.anchor.it))) // the bar comes back over the list's end
  if (!row) return
  const lift = { zIndex: 3 }
  _plDragShift(row, from - _rotRect(row.getBoundingClientRect()).top, DROP_MS, lift)
}

export function startDrag() {
  listEl().addEventListener('pointerdown', (e) => {
    if ((e.target as Element).closest('.pl-drag')) begin(e)
  })
  // A touch of the handle is no tap on the row.
  listEl().addEventListener(
    'click',
    (e) => (e.target as Element).closest('.pl-drag') && e.stopPropagation(),
    true,
  )
  panelToggled.on((open) => open || drop())
}
