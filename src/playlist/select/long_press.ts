import { hold, type LetGo } from '../../core/long_press'
import { _rotRect, _rotXY } from '../../core/page'
import { clamp } from '../../core/text'
import { listEl } from '../list_state'
import { listRows } from '../render'
import { coveredBelow } from '../row_window'
import { _plEnterSelMode, _plSelMode } from '../selection'

// A row that is held begins the selection: with a finger, with a mouse, and from the keyboard with Shift and Enter.

const HOLD_MS = 500
const STEADY_PX = 8
/** Between the held row and the list's edges. */
const SPARE = 4

/** The press that may become a long one. */
let press: { x: number; y: number; letGo: LetGo } | null = null
/** The click that ends a long press. */
let _plLpSuppress = false

function _plLpEnd(e?: Event) {
  press?.letGo(e)
  press = null
}

const rowEl = (key: string) =>
  [...listEl().querySelectorAll<HTMLElement>('.pl-item')].find((el) => el.dataset.key === key)
const place = (el: Element) => _rotRect(el.getBoundingClientRect())

/** Selects a row; it stays under the finger although the bar above takes some of the list's room. */
function selectFrom(key: string) {
  const before = rowEl(key)
  const top = before && place(before).top
  _plEnterSelMode(key)
  const row = rowEl(key)
  if (!row || top === undefined) return
  const list = listEl()
  const [now, room] = [place(row), place(list)]
  const at = list.scrollTop
  const whole = [now.bottom + SPARE - room.bottom + coveredBelow(list), now.top - SPARE - room.top].map(
    (px) => at + px,
  )
  list.scrollTop = clamp(at + now.top - top, whole[0] as number, whole[1] as number)
  listRows.fill()
}

export function startLongPress() {
  const list = listEl()
  list.addEventListener('pointerdown', (e) => {
    _plLpEnd()
    const key = (e.target as Element).closest<HTMLElement>('.pl-item')?.dataset.key
    if (_plSelMode || !key || e.button > 0 || !e.isPrimary) return
    const letGo = hold(e, HOLD_MS, () => {
      press = null
      _plLpSuppress = true
      selectFrom(key)
    })
    press = { ..._rotXY(e), letGo }
  })
  document.addEventListener('pointermove', (e) => {
    if (!press) return
    const { x, y } = _rotXY(e)
    if (Math.abs(x - press.x) > STEADY_PX || Math.abs(y - press.y) > STEADY_PX) _plLpEnd()
  })
  for (const type of ['pointerup', 'pointercancel'] as const) document.addEventListener(type, _plLpEnd)
  // However long the finger stays: the next press is a new one.
  document.addEventListener(
    'pointerdown',
    () => {
      _plLpSuppress = false
    },
    true,
  )
  // A finger's click falls on what is there now: under the first row's place stand the buttons for the selection.
  document.addEventListener(
    'click',
    (e) => {
      if (!_plLpSuppress || !e.detail) return // none of a pointer
      _plLpSuppress = false
      e.preventDefault()
      e.stopPropagation()
    },
    true,
  )
  list.addEventListener(
    'keydown',
    (e) => {
      const { key } = (e.target as HTMLElement).dataset
      if (e.key !== 'Enter' || !e.shiftKey || _plSelMode || !key) return
      e.preventDefault()
      e.stopPropagation()
      selectFrom(key)
    },
    true,
  )
}
