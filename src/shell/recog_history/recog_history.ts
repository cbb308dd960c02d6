import { addLayer } from '../../core/layers'
import { copyOf, part } from '../../core/markup'
import { _isRot90, _rotRect, pageSize } from '../../core/page'
import { hidePanel, isShown, showPanel } from '../../core/panel'
import { rowFor } from '../../core/row_keys'
import { setStatus } from '../../core/status/status'
import { clamp } from '../../core/text'
import { searchLyrics } from '../../lyrics/controls/search'
import { _history } from '../../lyrics/history'

// A click into the search for lyrics offers the songs that were recognised last.

const WIDTH = { least: 220, most: 300 }
const NARROW = 820
const GAP = 6
const EDGE = 10
/** A few songs and more. */
const ROOM = 200
const MOST_HIGH = 320

const panelEl = () => part('#historyPanel')
const field = () => part<HTMLInputElement>('#subsSearch')
const isOpen = () => isShown(panelEl())

/** Under the field; above it on a narrow screen, whose keyboard comes from below, and where there is no room. */
function positionHistory() {
  const box = _rotRect(field().getBoundingClientRect())
  const { w, h } = pageSize()
  const narrow = w <= NARROW
  const below = h - box.bottom
  const above = (narrow && !_isRot90()) || (below < ROOM && below < box.top)
  const width = clamp(box.width, WIDTH.least, narrow ? w - 2 * EDGE : WIDTH.most)
  const room = above ? box.top : below
  Object.assign(panelEl().style, {
    left: `${clamp(box.left, EDGE, Math.max(EDGE, w - width - EDGE))}px`,
    width: `${width}px`,
    top: above ? 'auto' : `${box.bottom + GAP}px`,
    bottom: above ? `${h - box.top + GAP}px` : 'auto',
    maxHeight: `${Math.min(MOST_HIGH, room - GAP - EDGE)}px`,
  })
}

function pick(title: string) {
  field().value = title
  hide()
  if (searchLyrics(title)) setStatus(`🕘 从识别记录载入: ${title}`)
}

function renderHistory() {
  const items = _history().map((title) => {
    const el = copyOf('histMarkup', '.hist-item')
    el.textContent = el.title = title
    // The field would lose the focus first, and its keyboard would go.
    el.onpointerdown = (e) => e.preventDefault()
    el.onclick = () => pick(title)
    return el
  })
  panelEl().replaceChildren(...(items.length ? items : [copyOf('histMarkup', '.hist-empty')]))
}

function show() {
  if (isOpen()) return
  renderHistory()
  positionHistory()
  showPanel(panelEl())
}
const hide = () => hidePanel(panelEl())

function onKey(e: KeyboardEvent) {
  if (!isOpen()) return
  const items = [...panelEl().querySelectorAll<HTMLElement>('.hist-item')]
  const at = items.indexOf(document.activeElement as HTMLElement)
  if (at < 0 && e.key !== 'ArrowDown') return
  if (at === 0 && e.key === 'ArrowUp') field().focus()
  else {
    const to = rowFor(e, at, items.length)
    if (to === undefined) return
    items[to]?.focus()
  }
  e.preventDefault()
  e.stopPropagation()
}

export function startRecogHistory() {
  field().addEventListener('click', show)
  field().addEventListener('input', hide)
  field().addEventListener('keydown', onKey)
  panelEl().addEventListener('keydown', onKey)
  document.addEventListener(
    'pointerdown',
    (e) => {
      const path = e.composedPath()
      if (isOpen() && !path.includes(panelEl()) && !path.includes(field())) hide()
    },
    true,
  )
  addEventListener('resize', () => isOpen() && positionHistory())
  addLayer('historyPanel', { back: hide, escape: hide, escapesFields: true })
}
