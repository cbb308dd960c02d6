/** A recognition is under way since `busyAt` (milliseconds of the page's clock); `byLink`: the desktop program runs
 *  it, and its end is lost when the link breaks. */
export const recogUI = { mode: 'idle' as 'idle' | 'busy', busyAt: 0, byLink: false }

export function setRecogBusy(byLink = false) {
  Object.assign(recogUI, { mode: 'busy', busyAt: performance.now(), byLink })
}
export function setRecogIdle() {
  recogUI.mode = 'idle'
}
