// The list keeps the line that is sung in its middle, unless the user is reading elsewhere.

const SCROLL_MS = 380
const HOLD_MS = 4000

let _laListEl: HTMLElement
/** Until then the list stays where the user has scrolled it (milliseconds of the page's clock). */
let _laHoldUntil = 0
/** Where the list was last scrolled from here: any other place is the user's doing. */
let _laWant = -1
/** The running scroll; another number ends it. */
let _laAnim = 0

/** Moves a row to the middle, and ends the user's hold. */
export function _laScrollTo(row?: HTMLElement) {
  _laHoldUntil = 0
  const list = _laListEl
  if (!row || !list.clientHeight) return
  const mine = ++_laAnim
  const from = list.scrollTop
  const middle = row.offsetTop - (list.clientHeight - row.offsetHeight) / 2
  const to = Math.max(0, Math.min(middle, list.scrollHeight - list.clientHeight))
  const start = performance.now()
  const step = (now: number) => {
    if (mine !== _laAnim) return
    const k = Math.max(0, Math.min(1, (now - start) / SCROLL_MS))
    list.scrollTop = from + (to - from) * (1 - (1 - k) ** 3)
    _laWant = list.scrollTop
    if (k < 1) requestAnimationFrame(step)
  }
  requestAnimationFrame(step)
}

/** The next line is sung. */
export function _laFollow(row?: HTMLElement) {
  if (performance.now() >= _laHoldUntil) _laScrollTo(row)
}

export function startListScroll(list: HTMLElement) {
  _laListEl = list
  const hold = () => {
    _laAnim++
    _laHoldUntil = performance.now() + HOLD_MS
  }
  for (const type of ['wheel', 'touchmove', 'keydown']) list.addEventListener(type, hold, { passive: true })
  list.addEventListener('scroll', () => Math.abs(list.scrollTop - _laWant) > 2 && hold(), { passive: true })
}
