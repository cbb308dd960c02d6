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
