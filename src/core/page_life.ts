import { event } from './events'

/** The page went out of sight: another tab, another app, the lock screen. */
export const pageHidden = event('pageHidden')
export const pageShown = event('pageShown')
/** The page is being left; what is not stored now is lost. May follow `pageHidden` at once. */
export const pageLeft = event('pageLeft')

export function startPageLife() {
  document.addEventListener('visibilitychange', () => (document.hidden ? pageHidden() : pageShown()))
  addEventListener('pagehide', () => pageLeft())
}

/** What hangs on the page's load event. Scripts are added while the page loads, so it may have passed already. */
export function whenLoaded(run: () => void) {
  if (document.readyState === 'complete') run()
  else addEventListener('load', run, { once: true })
}

/** Puts off work that every step of a slider asks for until the slider rests, or the page goes out of sight. `now` does
 *  what is still waiting at once. */
export function whenAtRest(work: () => void, ms = 400) {
  let timer = 0
  let ends: (() => void)[] = []
  const now = () => {
    if (!timer) return
    clearTimeout(timer)
    timer = 0
    for (const end of ends) end()
    work()
  }
  const soon = () => {
    if (timer) clearTimeout(timer)
    else ends = [pageHidden.on(now), pageLeft.on(now)]
    timer = window.setTimeout(now, ms)
  }
  return Object.assign(soon, { now })
}
