import { panelClosed, panelOpened } from './panel'

// The second tap of a double tap is meant for what the first one hit. When that has opened, closed or moved something,
// another control lies under the finger by then: a question was answered that nobody had read, a song's tags were gone.

const DOUBLE_MS = 350
const NEAR_PX = 40
const TAP_PX = 10

const CONTROLS =
  'button, a, label, input, select, textarea, .row, [role=listitem], [role=option], [role=slider]'
/** The control there, or else what lies there. */
const controlOf = (el: Element) => el.closest(CONTROLS) ?? el
/** A control that was drawn anew is still the same one to the finger. */
const looks = (el: Element) => [el.localName, el.id, el.classList[0], el.textContent].join()

export function startDoubleTap() {
  /** The last tap, and what it hit. */
  let last: { el: Element; x: number; y: number; up: number } | null = null
  let changed = 0
  const onChange = () => {
    changed = performance.now()
  }
  panelOpened.on(onChange)
  panelClosed.on(onChange)

  /** Meant for something that has gone from there. */
  function isStray({ target, clientX, clientY, timeStamp }: PointerEvent) {
    if (!last?.up || timeStamp - Math.max(last.up, changed) > DOUBLE_MS) return false
    if (Math.hypot(clientX - last.x, clientY - last.y) > NEAR_PX) return false
    const { el } = last
    const now = controlOf(target as Element)
    const there = document.elementFromPoint(last.x, last.y)
    if (now === el || (there && controlOf(there) === el)) return false
    return el.isConnected || looks(el) !== looks(now)
  }

  let drops = false
  function guard(e: Event) {
    // Keys press controls too, and the program itself opens a file chooser.
    if (!e.isTrusted || (e.type === 'click' && !(e as MouseEvent).detail)) return
    if (e.type === 'pointerdown') drops = isStray(e as PointerEvent)
    if (!drops) return note(e as PointerEvent)
    e.stopImmediatePropagation()
    if (!e.type.startsWith('touch')) e.preventDefault()
  }
  function note({ type, target, clientX: x, clientY: y, timeStamp }: PointerEvent) {
    if (type === 'pointerdown') last = { el: controlOf(target as Element), x, y, up: 0 }
    else if (last && type === 'pointerup' && Math.hypot(x - last.x, y - last.y) < TAP_PX) last.up = timeStamp
  }
  for (const type of ['pointerdown', 'pointerup', 'touchstart', 'touchend', 'click', 'dblclick'])
    addEventListener(type, guard, { capture: true, passive: type.startsWith('touch') })
}
