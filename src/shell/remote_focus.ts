import { _TV_MODE } from '../core/platform/platform'

// The direction keys of a remote control move the focus to the next control in their direction. Browsers have that
// too, but theirs passes scrolling lists by, and knows nothing of what lies beneath an open panel.

/** Longer than a panel needs to close and to give the focus back. */
const LOST_MS = 600

const STOPS = 'button, a[href], input, select, textarea, [tabindex]'
/** Sideways distance counts this much more than the distance ahead. */
const ASIDE = 3

type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>

/** The box as if the key were always "down". */
const turned = ({ left, right, top, bottom }: Box, key: string): Box =>
  ({
    ArrowDown: { left, right, top, bottom },
    ArrowUp: { left, right, top: -bottom, bottom: -top },
    ArrowRight: { left: top, right: bottom, top: left, bottom: right },
    ArrowLeft: { left: top, right: bottom, top: -right, bottom: -left },
  })[key] as Box

const middle = (from: number, to: number) => (from + to) / 2

/** How far `to` lies ahead of `from`; Infinity for what does not lie ahead, or too far aside. */
function distance(from: Box, to: Box, anyAside: boolean) {
  if (to.top < from.top || middle(to.top, to.bottom) <= middle(from.top, from.bottom) + 1) return Infinity
  const ahead = Math.max(0, to.top - from.bottom)
  const aside = Math.max(0, to.left - from.right, from.left - to.right)
  // What only lies along an edge, as the tabs above a row's start, is not ahead.
  const within = to.bottom <= from.bottom
  if (anyAside ? middle(to.top, to.bottom) < from.bottom : aside > (within ? 0 : ahead * 2 + 8))
    return Infinity
  const off = Math.abs(middle(to.left, to.right) - middle(from.left, from.right))
  return ahead + aside * ASIDE + off / 100
}

function scrollerOf(el: Element): Element | null {
  const up = el.parentElement
  if (!up || up === document.body) return null
  return up.scrollHeight > up.clientHeight + 1 && /auto|scroll/.test(getComputedStyle(up).overflowY)
    ? up
    : scrollerOf(up)
}

/** It can be seen, or the focus scrolls it into view within the list that it is in. */
function reachable(el: Element, from: Element | null) {
  const { left, right, top, bottom } = el.getBoundingClientRect()
  const hit = document.elementFromPoint(middle(left, right), middle(top, bottom))
  if (hit && el.contains(hit)) return true
  const scroller = from && scrollerOf(el)
  if (!scroller?.contains(from)) return false
  if (!hit) return true // out of the page: scrolled away, or still sliding in with its panel
  const view = scroller.getBoundingClientRect()
  const y = middle(top, bottom)
  return y <= view.top || y >= view.bottom
}

const isStop = (el: HTMLElement) =>
  el.tabIndex >= 0 && !el.matches(':disabled, [inert] *') && el.getClientRects().length > 0

/** What had the focus last, in case it goes away with it: where it was, and what it was in, from the inside out. */
let last: { box: DOMRect; within: Element[] } | null = null

function remember(el: Element) {
  const within: Element[] = []
  for (let up = el.parentElement; up; up = up.parentElement) within.push(up)
  last = { box: el.getBoundingClientRect(), within }
}

const stopsIn = (el: ParentNode) => [...el.querySelectorAll<HTMLElement>(STOPS)].filter(isStop)

/** What to begin with in a panel that has just opened: its close button comes last, and so do text fields, which would
 *  bring up a keyboard. */
const firstIn = (panel: Element) => {
  const stops = stopsIn(panel)
  return stops.find((el) => !el.closest('.head') && !el.matches('input:not([type=range])')) ?? stops[0]
}

/** The control that lies nearest to the one that had the focus, if it can be in the same list. */
function nearest() {
  const seen = stopsIn(document).filter((el) => reachable(el, null))
  if (!last) return seen[0]
  const { x, y, width, height } = last.box
  const place = last.within.find((up) => seen.some((el) => up.contains(el)))
  const far = (el: Element) => {
    const r = el.getBoundingClientRect()
    return Math.hypot(r.x + r.width / 2 - x - width / 2, r.y + r.height / 2 - y - height / 2)
  }
  return seen.filter((el) => place?.contains(el)).sort((a, b) => far(a) - far(b))[0]
}

/** Whether a field needs the arrow itself: sideways a slider moves its knob and a text its cursor, until the end. */
export function ownsArrow(el: Element | null, { key, repeat }: KeyboardEvent) {
  const back = /Left|Up/.test(key)
  const sideways = /Left|Right/.test(key)
  if (el instanceof HTMLSelectElement) return true
  if (el instanceof HTMLTextAreaElement || (sideways && el instanceof HTMLInputElement && !el.readOnly)) {
    if (el.type === 'range') return repeat || el.value !== (el as HTMLInputElement)[back ? 'min' : 'max']
    if (el.selectionStart === null) return false
    return back ? el.selectionStart > 0 : (el.selectionEnd ?? 0) < el.value.length
  }
  return false
}

/** What stands beside a slider cannot be reached sideways: down leads there first, and up leads back. */
function besideField(now: Element, stops: HTMLElement[], key: string) {
  if (!now.matches('input') || !/Up|Down/.test(key)) return
  const next = stops[stops.indexOf(now as HTMLElement) + (key === 'ArrowDown' ? 1 : -1)]
  const [a, b] = [now.getBoundingClientRect(), next?.getBoundingClientRect()]
  const sameRow = b && middle(b.top, b.bottom) > a.top && middle(b.top, b.bottom) < a.bottom
  if (sameRow && (key === 'ArrowDown' || next?.matches('input')) && next && reachable(next, now)) return next
}

/** The nearest control in the key's direction. */
function ahead(now: HTMLElement, stops: HTMLElement[], key: string, anyAside = false) {
  const from = turned(now.getBoundingClientRect(), key)
  return stops
    .map((el) => ({ el, far: distance(from, turned(el.getBoundingClientRect(), key), anyAside) }))
    .filter(({ el, far }) => el !== now && far < Infinity)
    .sort((a, b) => a.far - b.far)
    .find(({ el }) => reachable(el, anyAside ? null : now))?.el
}

/** Moves the focus; false when nothing lies in that direction. A key that is held down scrolls a list and stops at its
 *  end: what lies beyond takes a press of its own. */
export function moveFocus(key: string, held = false) {
  const now = document.activeElement as HTMLElement
  const stops = stopsIn(document)
  const panel = now.closest('section')
  let next = stops.includes(now)
    ? (besideField(now, stops, key) ?? ahead(now, stops, key))
    : // A panel that has just opened holds the focus itself.
      (stops.find((el) => now.contains(el) && reachable(el, null)) ?? stops.find((el) => reachable(el, null)))
  const up = key === 'ArrowUp' && now.matches('.pl-item') && !next?.matches('.pl-item')
  const down = key === 'ArrowDown' && now.matches('[role=search] > *')
  // Between a list and its search the open tab is meant, not what happens to lie nearest.
  const tab = (up || down) && panel?.querySelector<HTMLElement>('[role=tab][aria-selected=true]')
  if (tab) next = tab
  // Below a tab its list is meant, though the only button in it may stand aside.
  const list = key === 'ArrowDown' && next && document.getElementById(now.getAttribute('aria-controls') ?? '')
  if (list && next && list.getBoundingClientRect().bottom <= next.getBoundingClientRect().top)
    next = stopsIn(list).find((el) => reachable(el, now)) ?? next
  // Within a panel, what lies above or below may stand far aside.
  if (!next && panel && /Up|Down/.test(key)) next = ahead(now, stopsIn(panel), key, true)
  if (held && next && scrollerOf(now) !== scrollerOf(next)) return false
  next?.focus()
  return !!next
}

/** Scrolls a text around the focus: nothing in it could have the focus. `back` only returns to a control that was left
 *  behind so. */
export function readsOn(key: string, back = false) {
  const now = document.activeElement
  const box = now && scrollerOf(now)
  if (!box || !/Up|Down/.test(key)) return false
  const up = key === 'ArrowUp'
  const { top, height } = box.getBoundingClientRect()
  if (back && !(up && now.getBoundingClientRect().top < top)) return false
  const was = box.scrollTop
  box.scrollTop += (up ? -0.6 : 0.6) * height
  return box.scrollTop !== was
}

/** On a television the focus is the only pointer: there is always one, and it is on a control. */
export function startRemoteFocus() {
  if (!_TV_MODE) return
  let lost = 0
  document.addEventListener('focusin', ({ target }) => {
    clearTimeout(lost)
    const el = target as HTMLElement
    if (el.matches('section[tabindex="-1"]')) firstIn(el)?.focus({ preventScroll: true })
    else remember(el)
  })
  const find = () => {
    clearTimeout(lost)
    lost = window.setTimeout(() => {
      if (document.activeElement === document.body) nearest()?.focus()
    }, LOST_MS)
  }
  document.addEventListener('focusout', find)
  // A control that leaves the page may take the focus along without a word.
  addEventListener('keyup', find)
  document.getElementById('playerBtn')?.focus()
}
