import { panelClosed, panelOpened } from './panel'

// The second tap of a double tap is meant for what the first one hit. When that has opened or closed something, another
// control lies under the finger by then: it would answer a question that nobody has read, or clear a song's tags.

const DOUBLE_MS = 350
const NEAR_PX = 40

/** What a press hits: a control, or the element itself. */
const hit = (e: Event) => {
  const el = e.target as Element
  return el.closest?.('button, a, label, [role]') ?? el
}

export function startDoubleTap() {
  let changed = Number.NEGATIVE_INFINITY
  const onChange = () => {
    changed = performance.now()
  }
  panelOpened.on(onChange)
  panelClosed.on(onChange)

  let first: PointerEvent | null = null
  let on: Element | null = null
  let drops = false
  const isSecond = (e: PointerEvent) =>
    !!first &&
    e.timeStamp - changed < DOUBLE_MS &&
    Math.hypot(e.clientX - first.clientX, e.clientY - first.clientY) < NEAR_PX &&
    !on?.contains(e.target as Node)
  const guard = (e: Event) => {
    // Keys press controls too, and the program itself opens a file chooser.
    if (!e.isTrusted || (e.type === 'click' && !(e as MouseEvent).detail)) return
    if (e.type === 'pointerdown') {
      drops = isSecond(e as PointerEvent)
      if (!drops) [first, on] = [e as PointerEvent, hit(e)]
    }
    if (!drops) return
    e.stopImmediatePropagation()
    if (e.cancelable && !e.type.startsWith('touch')) e.preventDefault()
  }
  for (const type of ['pointerdown', 'pointerup', 'touchstart', 'touchend', 'click', 'dblclick'])
    addEventListener(type, guard, { capture: true, passive: type.startsWith('touch') })
}
