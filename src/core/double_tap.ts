import { panelClosed, panelOpened } from './panel'

// The second tap of a double tap is meant for what the first one hit. When that has opened, closed or moved something,
// another control lies under the finger by then: a question was answered that nobody had read, a song's tags were gone.

/** A second press that comes sooner belongs to the first. */
export const DOUBLE_MS = 350
const NEAR_PX = 40
const TAP_PX = 10

const CONTROLS =
  'button, a, label, input, select, textarea, .row, [role=listitem], [role=option], [role=slider]'
/** The control there, or else what lies there. */
const controlOf = (el: Element) => el.closest<HTMLElement>(CONTROLS) ?? (el as HTMLElement)
/** A control that was drawn anew is still the same one to the finger, and so is a song's row whose text has changed. */
const looks = (el: HTMLElement) =>
  el.dataset.key ?? [el.localName, el.id, el.classList[0], el.textContent].join()

/** The last press has done all that its button was there for. */
let isDone = false
/** Empties a field whose text was taken: the second tap of a double tap on the button beside it would send nothing. */
export function emptyTaken(field: HTMLInputElement | HTMLTextAreaElement) {
  field.value = ''
  isDone = true
}

export function startDoubleTap() {
  /** The last tap, and what it hit. */
  let last: { el: HTMLElement; x: number; y: number; up: number } | null = null
  let changed = 0
  const onChange = () => {
    changed = performance.now()
  }
  panelOpened.on(onChange)
  panelClosed.on(onChange)

  /** What the last press hit is no longer there, but something else. */
  function hasGone(target: EventTarget | null) {
    if (!last) return false
    const now = controlOf(target as Element)
    const there = document.elementFromPoint(last.x, last.y)
    if (now === last.el || (there && controlOf(there) === last.el)) return false
    return last.el.isConnected || looks(last.el) !== looks(now)
  }
  const isSecond = ({ clientX, clientY, timeStamp }: PointerEvent) =>
    !!last?.up &&
    timeStamp - Math.max(last.up, changed) < DOUBLE_MS &&
    Math.hypot(clientX - last.x, clientY - last.y) < NEAR_PX

  let drops = false
  function guard(e: Event) {
    // Keys press controls too, and the program itself opens a file chooser.
    if (!e.isTrusted || (e.type === 'click' && !(e as MouseEvent).detail)) return
    if (e.type === 'pointerdown') drops = isSecond(e as PointerEvent) && (isDone || hasGone(e.target))
    // A page that was busy moves under a finger that is down already.
    else if (e.type === 'click') drops ||= hasGone(e.target)
    if (!drops) return note(e as PointerEvent)
    e.stopImmediatePropagation()
    if (!e.type.startsWith('touch')) e.preventDefault()
  }
  function note({ type, target, clientX: x, clientY: y, timeStamp }: PointerEvent) {
    if (type === 'pointerdown') {
      last = { el: controlOf(target as Element), x, y, up: 0 }
      isDone = false
    } else if (last && type === 'pointerup' && Math.hypot(x - last.x, y - last.y) < TAP_PX)
      last.up = timeStamp
  }
  for (const type of ['pointerdown', 'pointerup', 'touchstart', 'touchend', 'click', 'dblclick'])
    addEventListener(type, guard, { capture: true, passive: type.startsWith('touch') })
}
