/** So long a question must have been in sight before it can be answered. */
const READ_MS = 500
/** A busy page hears of a press so late at the most. */
const LATE_MS = 5000
const KEYS = /^(Enter| |Esc(ape)?)$/

/** Until its buttons can be read a question takes no press: whoever clicks then, means what was there before, perhaps
 *  in another window. A key that is still held is such a press, and so is the click that brings the window to the front. */
export function dropEarlyPresses(buttons: HTMLElement, signal: AbortSignal) {
  let from = Number.POSITIVE_INFINITY
  let early = true
  let [frame, timer] = [0, 0]
  const look = () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    from = Number.POSITIVE_INFINITY
    buttons.ariaDisabled = 'true'
    const ready = () => {
      from = performance.now()
      buttons.ariaDisabled = null
    }
    // Out of sight no frame is drawn.
    frame = requestAnimationFrame(() => {
      timer = window.setTimeout(ready, READ_MS)
    })
  }
  const guard = (e: Event) => {
    const isKey = e instanceof KeyboardEvent
    // Screen readers click without a pointer.
    const begins = isKey ? !e.repeat : e.type === 'pointerdown' || !(e as MouseEvent).detail
    // Some engines have another clock for presses: it must not keep the buttons dead.
    if (begins) early = e.timeStamp < from && performance.now() < from + LATE_MS
    if (!early || !e.isTrusted || e.type === 'pointerdown' || (isKey && !KEYS.test(e.key))) return
    e.preventDefault()
    e.stopImmediatePropagation()
  }
  for (const type of ['pointerdown', 'click', 'keydown'])
    document.addEventListener(type, guard, { capture: true, signal })
  for (const type of ['visibilitychange', 'focus']) addEventListener(type, look, { signal })
  look()
}
