import { part } from '../../core/markup'
import { pointIn } from '../../core/page'
import { clamp } from '../../core/text'
import { _plTab, listEl } from '../list_state'
import { pillShown, pillToggled } from '../now_pill/now_pill'
import { listDrawn, listRows } from '../render'
import { _plSelMode } from '../selection'
import { withFrame } from '../slide_name'
import type { ViewRow } from '../views'
import { _plAzLetterOf, _plAzRank, _zvAzTabOk } from './letter_order'

// The letters at the list's right edge: a finger that slides along them leads to the first song of each.

/** Above the first row that a letter leads to. */
const SPARE = 8
const SCROLLS_PX = 24
/** Kept free at both ends, and below while the pill is there that leads to the playing song. */
const END = 6
const PILL = 64
/** How high the letters stand, and what they measure at most. */
const LINE = { most: 17, legible: 9, font: 11 }
const BUBBLE_MS = 450

const rail = () => part('#plAzRail')
const bubble = () => part('#plAzBub')

/** The letters shown, and the first row of each. */
let shown: { rows: readonly ViewRow[]; letters: readonly string[]; first: ReadonlyMap<string, number> } = {
  rows: [],
  letters: [],
  first: new Map(),
}
let hiding = 0

function read(rows: readonly ViewRow[]) {
  const first = new Map<string, number>()
  rows.forEach((row, i) => {
    const letter = _plAzLetterOf(row)
    if (!first.has(letter)) first.set(letter, i)
  })
  const letters = [...first.keys()].sort((a, b) => _plAzRank(a) - _plAzRank(b))
  if (letters.join() !== shown.letters.join())
    rail().replaceChildren(
      ...letters.map((letter) => {
        const el = document.createElement('div')
        el.className = 'pl-az-l'
        el.textContent = letter
        return el
      }),
    )
  shown = { rows, letters, first }
}

function _plAzPaint() {
  const rows = listRows.rows()
  const may = _zvAzTabOk(_plTab) && !_plSelMode
  if (may && rows !== shown.rows) read(rows)
  const on = may && shown.letters.length > 1
  rail().classList.toggle('on', on)
  if (on) fit()
  else {
    listEl().classList.remove('has-az')
    bubble().classList.remove('on')
  }
}

/** Gives the letters the room there is, and hides them where nothing scrolls. */
const fit = withFrame(() => {
  // Under a finger the letters stay where they are.
  if (!rail().matches('.on:not(.scrub)')) return
  const list = listEl()
  const needed = list.scrollHeight - list.clientHeight > SCROLLS_PX
  rail().classList.toggle('hide', !needed)
  list.classList.toggle('has-az', needed)
  if (!needed) return bubble().classList.remove('on')
  const room = list.clientHeight - END - (pillShown() ? PILL : END)
  const line = Math.min(LINE.most, room / shown.letters.length)
  // Where not all can be read some are left out, but each keeps its part of the way.
  const step = Math.ceil(LINE.legible / line)
  rail().style.top = `${END + room / 2}px`
  rail().style.setProperty('--az-lh', `${line}px`)
  rail().style.setProperty('--az-fs', `${Math.min(LINE.font, line * step)}px`)
  Array.from(rail().children).forEach((el, i) => {
    el.classList.toggle('az-dim', i % step > 0)
  })
})

/** Leads to the first song with that letter; false when there is none. */
function _plAzJump(letter: string) {
  const index = shown.first.get(letter)
  if (index === undefined) return false
  listEl().scrollTop = listRows.body.offsetTop + index * listRows.pitch - SPARE
  if (listRows.fill()) listDrawn()
  return true
}

function _plAzMark(index: number) {
  Array.from(rail().children).forEach((el, i) => {
    el.classList.toggle('cur', i === index)
  })
}

function _plAzAct(index: number) {
  const letter = shown.letters[index]
  if (!letter) return
  _plAzJump(letter)
  _plAzMark(index)
  bubble().textContent = letter
  const { offsetTop: middle, offsetHeight: height } = rail()
  bubble().style.top = `${middle + height * ((index + 0.5) / shown.letters.length - 0.5)}px`
  bubble().classList.add('on')
}

declare global {
  interface Window {
    /** For automation. */
    __zvAzJump: typeof _plAzJump
    __zvAzState(): { on: true; mode: 'az'; letters: string[] }
  }
}

export function startRail() {
  const el = rail()
  /** The letter under the finger; undefined when none is on the rail. */
  let last: number | undefined
  const act = (e: PointerEvent) => {
    e.preventDefault()
    const { y, height } = pointIn(el, e)
    const n = shown.letters.length
    const index = clamp(Math.floor((y / height) * n), 0, n - 1)
    if (index === last) return
    last = index
    _plAzAct(index)
  }
  el.onpointerdown = (e) => {
    if (e.button) return
    clearTimeout(hiding)
    el.setPointerCapture(e.pointerId)
    last = -1
    el.classList.add('scrub')
    act(e)
  }
  el.onpointermove = (e) => {
    if (last !== undefined) act(e)
  }
  el.onlostpointercapture = () => {
    last = undefined
    el.classList.remove('scrub')
    fit()
    hiding = window.setTimeout(() => bubble().classList.remove('on'), BUBBLE_MS)
  }
  el.addEventListener('wheel', (e) => listEl().scrollBy(0, e.deltaY), { passive: true })

  listDrawn.on(_plAzPaint)
  pillToggled.on(fit)
  new ResizeObserver(fit).observe(listEl())
  window.__zvAzJump = _plAzJump
  window.__zvAzState = () => ({ on: true, mode: 'az', letters: listRows.rows().map(_plAzLetterOf) })
}
