import { stirred } from '../../core/rest'

/** A recognition is under way since `busyAt` (milliseconds of the page's clock); `byLink`: the desktop program runs
 *  it, and its end is lost when the link breaks. */
const state = { mode: 'idle' as 'idle' | 'busy', busyAt: 0, byLink: false }
export const recogUI: Readonly<typeof state> = state

export function setRecogBusy(byLink = false) {
  Object.assign(state, { mode: 'busy', busyAt: performance.now(), byLink })
  stirred()
}
export function setRecogIdle() {
  state.mode = 'idle'
}
