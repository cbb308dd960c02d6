// The direction keys of a remote control move the focus to the next control in their direction. Browsers have that
// too, but theirs passes scrolling lists by, and knows nothing of what lies beneath an open panel.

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

/** How far `to` lies ahead of `from`; Infinity for what does not lie ahead. */
function distance(from: Box, to: Box) {
  if (to.top < from.top || middle(to.top, to.bottom) <= middle(from.top, from.bottom) + 1) return Infinity
  const ahead = Math.max(0, to.top - from.bottom)
  const aside = Math.max(0, to.left - from.right, from.left - to.right)
  if (aside > ahead * 2 + 8) return Infinity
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
  const view = scroller.getBoundingClientRect()
  const y = middle(top, bottom)
  return y <= view.top || y >= view.bottom
}

const isStop = (el: HTMLElement) =>
  el.tabIndex >= 0 && !el.matches(':disabled, [inert] *') && el.getClientRects().length > 0

/** Moves the focus; false when nothing lies in that direction. */
export function moveFocus(key: string) {
  const now = document.activeElement as HTMLElement
  const stops = [...document.querySelectorAll<HTMLElement>(STOPS)].filter(isStop)
  const next = stops.includes(now)
    ? stops
        .map((el) => ({
          el,
          far: distance(turned(now.getBoundingClientRect(), key), turned(el.getBoundingClientRect(), key)),
        }))
        .filter(({ el, far }) => el !== now && far < Infinity)
        .sort((a, b) => a.far - b.far)
        .find(({ el }) => reachable(el, now))?.el
    : // A panel that has just opened holds the focus itself.
      (stops.find((el) => now.contains(el) && reachable(el, null)) ?? stops.find((el) => reachable(el, null)))
  next?.focus()
  return !!next
}
