import { isThere } from './reach'

// The songs that were really played: previous goes back through them while songs come at random.

const PL_HIST_MAX = 60
/** Songs that were started, oldest first; the last one is the current one. */
let hist: string[] = []
/** Where a step back is heading, until the song there starts. */
let back = ''

/** A song starts. What came after one that is played again by a step back is forgotten. */
export function _plHistPush(key: string) {
  if (key && key === back) hist.length = hist.lastIndexOf(key, -2) + 1
  else if (key && key !== hist.at(-1)) hist = [...hist, key].slice(-PL_HIST_MAX)
  back = ''
}

/** That song was started, and not heard: nothing leads back to it. */
export function _plHistDrop(key: string) {
  if (hist.at(-1) === key) hist.pop()
}

/** The restored song is the first one that was played. */
export function _plHistSeed(key: string) {
  hist = key ? [key] : []
  back = ''
}

/** The song played before the current one, of those that can be heard; '' for none. */
export const _plHistPrevKey = () => hist.slice(0, -1).reverse().find(isThere) ?? ''

/** That song is about to play. */
export const headBack = () => {
  back = _plHistPrevKey()
}
