import { _hapt } from '../../core/haptics'
import { part } from '../../core/markup'
import { _rotRect, _rotXY } from '../../core/page'
import { setStatus } from '../../core/status/status'
import { _plCurKeys, _plQueryRaw, _plTab, listEl, setOrder, type Tab } from '../list_state'
import { panelToggled } from '../panel/panel'
import { listDrawn, listRows } from '../render'
import { _plSelected, _plSelMode, selectionChanged } from '../selection'
import { saveOrder } from './order'

// The bar over the list's lower end moves the selected songs: to an end of the list, or one place up or down, again
// and again while it is held.

const HOLD_MS = 300
const REPEAT_MS = 120
const SLIP_PX = 12
const LIT_MS = { step: 900, end: 1700 }

const barEl = () => part('#plMoveBar')
const isMarked = (key: string) => _plSelected.has(key)

const lastMarked = (keys: readonly string[]) => keys.lastIndexOf(keys.filter(isMarked).at(-1) ?? '')

/** Each run of marked keys goes one place on; one that has come to the end stays. */
export function stepKeys(keys: readonly string[], marked: (key: string) => boolean, dir: number) {
  const moved = [...keys]
  const places = [...keys.keys()]
  for (const i of dir < 0 ? places : places.reverse()) {
    const [key, other] = [moved[i] as string, moved[i + dir]]
    if (other === undefined || !marked(key) || marked(other)) continue
    moved[i] = other
    moved[i + dir] = key
  }
  return moved
}

/** Whether the selected songs can go up or down. */
function movable() {
  const first = _plCurKeys.findIndex(isMarked)
  return { up: first > 0, down: first >= 0 && lastMarked(_plCurKeys) < _plCurKeys.length - 1 }
}

function _plMovePaint() {
  const bar = barEl()
  const can = movable()
  const on = _plSelMode && (can.up || can.down) && _plTab !== 'recent' && !_plQueryRaw
  if (!on && bar.contains(document.activeElement)) {
    const row = listEl().querySelector<HTMLElement>('.pl-item[tabindex="0"], .pl-item.active')
    ;(row ?? document.getElementById('plSearchInput'))?.focus({ preventScroll: true })
  }
  bar.classList.toggle('on', on)
  bar.inert = !on
  listEl().classList.toggle('pl-mv-on', on)
  if (!on) return
  for (const button of bar.querySelectorAll<HTMLButtonElement>('[data-mv]'))
    button.disabled = !(/up|top/.test(button.dataset.mv ?? '') ? can.up : can.down)
}

/** Rows that have just moved, to be seen at their new place. */
let lit: ReadonlySet<string> = new Set()
let litTimer = 0
function light(keys: Iterable<string>, ms = 0) {
  lit = new Set(keys)
  paintLit()
  clearTimeout(litTimer)
  if (ms) litTimer = window.setTimeout(light, ms, [])
}
function paintLit() {
  for (const { el } of listRows.inPage()) el.classList.toggle('pl-moved', lit.has(el.dataset.key ?? ''))
}

/** The tab whose new order is not stored yet. */
let unsaved: Tab | null = null
function save() {
  const tab = unsaved
  unsaved = null
  if (tab) saveOrder(tab)
}

function _plMoveStep(dir: number) {
  const moved = stepKeys(_plCurKeys, isMarked, dir)
  if (moved.every((key, i) => key === _plCurKeys[i])) return
  const edge = (keys: readonly string[]) => (dir < 0 ? keys.findIndex(isMarked) : lastMarked(keys))
  const before = listRows.inPage().find(({ index }) => index === edge(_plCurKeys))?.el
  const inSight = before && isInSight(before)
  unsaved = _plTab
  setOrder(_plTab, moved)
  // The eye follows the row that leads.
  if (inSight) listRows.reveal(edge(moved))
  light(_plSelected, LIT_MS.step)
}

function isInSight(el: HTMLElement) {
  const [row, list] = [el, listEl()].map((one) => _rotRect(one.getBoundingClientRect())) as [DOMRect, DOMRect]
  return row.bottom > list.top && row.top < list.bottom
}

function _plMoveSel(where: 'top' | 'bot') {
  const [marked, rest] = [_plCurKeys.filter(isMarked), _plCurKeys.filter((key) => !isMarked(key))]
  if (!marked.length) return
  const tab = _plTab
  setOrder(tab, where === 'top' ? [...marked, ...rest] : [...rest, ...marked])
  saveOrder(tab)
  const list = listEl()
  list.scrollTo({ top: where === 'top' ? 0 : list.scrollHeight, behavior: 'smooth' })
  light(marked, LIT_MS.end)
  setStatus(where === 'top' ? '● 已移到最前' : '● 已移到最后')
}

/** A button that is held down. */
interface Hold {
  button: HTMLButtonElement
  timer: number
  end: AbortController
}
let hold: Hold | null = null
/** The click that follows a hold adds nothing. */
let spent = false

function endHold() {
  if (!hold) return
  const { button, timer, end } = hold
  hold = null
  clearTimeout(timer)
  end.abort()
  button.classList.remove('holding')
  save()
}

const dirOf = (button: HTMLElement) => ({ up: -1, down: 1 })[button.dataset.mv ?? ''] ?? 0

function repeat() {
  if (!hold || hold.button.disabled || !barEl().matches('.on')) return endHold()
  spent = true
  _plMoveStep(dirOf(hold.button))
  _hapt(4)
  hold.timer = window.setTimeout(repeat, REPEAT_MS)
}

function press(e: PointerEvent) {
  endHold()
  spent = false
  const button = (e.target as Element).closest<HTMLButtonElement>('[data-mv]')
  if (!button || button.disabled || !dirOf(button) || e.button > 0) return
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  hold = { button, timer: window.setTimeout(repeat, HOLD_MS + REPEAT_MS), end }
  button.classList.add('holding')
  const mine = (other: PointerEvent) => other.pointerId === e.pointerId
  addEventListener(
    'pointermove',
    (move) => {
      const { left, right, top, bottom } = _rotRect(button.getBoundingClientRect())
      const { x, y } = _rotXY(move)
      const off = Math.max(left - x, x - right, top - y, y - bottom)
      if (!mine(move) || off <= SLIP_PX) return
      spent = true // it was not meant
      endHold()
    },
    options,
  )
  for (const type of ['pointerup', 'pointercancel'] as const)
    addEventListener(type, (up) => mine(up) && endHold(), options)
}

function click(e: MouseEvent) {
  const button = (e.target as Element).closest<HTMLButtonElement>('[data-mv]')
  if (!button || button.disabled) return
  e.stopPropagation()
  const was = spent
  spent = false
  const dir = dirOf(button)
  if (!dir) return _plMoveSel(button.dataset.mv as 'top' | 'bot')
  if (was) return
  _plMoveStep(dir)
  save()
}

export function _plMoveBarInit() {
  const bar = barEl()
  bar.addEventListener('pointerdown', press)
  bar.addEventListener('click', click)
  selectionChanged.on(_plMovePaint)
  listDrawn.on(() => {
    if (lit.size) paintLit()
    if (_plSelMode) _plMovePaint()
  })
  panelToggled.on((open) => open || endHold())
}
