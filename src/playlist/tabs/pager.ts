import { happenedIn } from '../../core/layers'
import { _rotXY } from '../../core/page'
import { _plDragging, listEl } from '../list_state'
import { panelOpen, playerPanelEl } from '../panel/panel'
import { drawTab } from '../render'
import { _plTabCycle, neighbourTab, showTab } from './tabs'

// Swipes across the panel turn to the next tab. Under a finger the pages move with it:
//
//   touch ──8 px──▶ down or up: the list scrolls, until the finger lifts
//           └─────▶ sideways: pictures of both pages follow ──lift──▶ turned, or sprung back ──300 ms──▶ the list
//
// The list itself never moves, and changes its tab only when the page is turned. A mouse that is dragged far enough
// turns at once.

/** Where a sideways finger means something else. */
const SKIP =
  'input, select, textarea, #plSearchHist, .pl-ctrl, .pl-actions, #plOnlineBar, .pl-drag, .pl-azbar, #plMoveBar'
const STEADY = 1.1
const DECIDE_PX = 8
const TURN_PX = 60
const TURN_SHARE = 0.22
const MOUSE_PX = 40
const SETTLE_MS = 340
const GUARD_MS = 500

interface Turn {
  dir: number
  to: ReturnType<typeof neighbourTab>
  /** Pictures of the page that leaves and of the one that comes. */
  old: HTMLElement
  next: HTMLElement
  width: number
  dx: number
}
let turn: Turn | null = null
let settling = 0
/** Until then the click that follows a swipe plays nothing. */
let guard = 0

const page = () => listEl().parentElement as HTMLElement
const shift = (el: HTMLElement, px: number) => {
  el.style.transform = `translateX(${px}px)`
}

/** Takes the pictures away: the list is seen again. */
function clear() {
  clearTimeout(settling)
  for (const el of page().querySelectorAll('.pg-shot')) el.remove()
  page().classList.remove('turning')
  turn = null
}

function picture(el: HTMLElement) {
  el.removeAttribute('id')
  el.classList.add('pg-shot')
  el.ariaHidden = 'true'
  page().append(el)
  return el
}

function begin(dir: number): Turn {
  clear()
  const list = listEl()
  const to = neighbourTab(dir)
  const old = picture(list.cloneNode(true) as HTMLElement)
  old.scrollTop = list.scrollTop
  const next = picture(list.cloneNode() as HTMLElement)
  drawTab(to, next)
  page().classList.add('turning')
  return { dir, to, old, next, width: list.offsetWidth, dx: 0 }
}

function follow(t: Turn, dx: number) {
  t.dx = dx
  shift(t.old, dx)
  shift(t.next, dx + t.dir * t.width)
}

function settle({ dir, to, old, next, width, dx }: Turn) {
  const turned = Math.abs(dx) >= TURN_PX || Math.abs(dx) >= TURN_SHARE * width
  turn = null
  for (const el of [old, next]) el.classList.add('settling')
  shift(old, turned ? -dir * width : 0)
  shift(next, turned ? 0 : dir * width)
  if (turned) showTab(to)
  settling = window.setTimeout(clear, SETTLE_MS)
}

function byTouch(panel: HTMLElement) {
  /** Where the finger began; null when it is not the pager's. */
  let from: { x: number; y: number } | null = null
  const point = (e: TouchEvent) => (e.touches.length === 1 && e.touches[0] ? _rotXY(e.touches[0]) : null)

  panel.addEventListener(
    'touchstart',
    (e) => {
      from = null
      if (turn) clear()
      if (!panelOpen() || _plDragging || happenedIn(e, SKIP)) return
      guard = 0
      from = point(e)
    },
    { passive: true },
  )
  panel.addEventListener(
    'touchmove',
    (e) => {
      const now = point(e)
      if (!from || !now) return
      const [dx, dy] = [now.x - from.x, now.y - from.y]
      if (!turn) {
        if (Math.abs(dx) < DECIDE_PX && Math.abs(dy) < DECIDE_PX) return
        if (_plDragging || Math.abs(dx) <= STEADY * Math.abs(dy)) {
          from = null
          return
        }
        turn = begin(dx < 0 ? 1 : -1)
      }
      if (e.cancelable) e.preventDefault() // else the browser takes the gesture over
      follow(turn, dx)
    },
    { passive: false },
  )
  const end = () => {
    from = null
    if (!turn) return
    guard = performance.now() + GUARD_MS
    settle(turn)
  }
  panel.addEventListener('touchend', end, { passive: true })
  panel.addEventListener('touchcancel', end, { passive: true })
}

function byMouse(panel: HTMLElement) {
  let from: { x: number; y: number } | null = null
  panel.addEventListener('pointerdown', (e) => {
    const ours = panelOpen() && !_plDragging && !happenedIn(e, SKIP)
    from = ours ? _rotXY(e) : null
    if (ours) guard = 0
  })
  panel.addEventListener('pointermove', (e) => {
    if (!from || _plDragging) return
    const { x, y } = _rotXY(e)
    const dx = x - from.x
    if (Math.abs(dx) < MOUSE_PX || Math.abs(dx) < STEADY * Math.abs(y - from.y)) return
    from = null
    guard = Number.POSITIVE_INFINITY // the button may be held for long
    _plTabCycle(dx < 0 ? 1 : -1)
  })
  for (const type of ['pointerup', 'pointercancel'] as const)
    addEventListener(type, () => {
      from = null
      guard = Math.min(guard, performance.now() + GUARD_MS)
    })
}

export function _plSwipeInit() {
  const panel = playerPanelEl()
  const touch = 'ontouchstart' in window || navigator.maxTouchPoints > 0
  if (touch) byTouch(panel)
  else byMouse(panel)
  panel.addEventListener(
    'click',
    (e) => {
      if (performance.now() >= guard || !e.isTrusted) return
      guard = 0
      e.preventDefault()
      e.stopPropagation()
    },
    true,
  )
}
