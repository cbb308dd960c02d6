import { currentKey } from '../songs/list'
import { isThere } from './reach'

// The songs that were really heard, oldest first: previous goes back through them while songs come at random.

const PL_HIST_MAX = 60
let hist: string[] = []

/** A song is heard. */
export function _plHistPush(key: string) {
  if (key && key !== hist.at(-1)) hist = [...hist, key].slice(-PL_HIST_MAX)
}

/** The restored song is the first one that was heard. */
export const _plHistSeed = (key: string) => {
  hist = key ? [key] : []
}

/** The song heard before the current one, of those that can be heard; '' for none. */
export const _plHistPrevKey = () =>
  [...hist].reverse().find((key) => key !== currentKey() && isThere(key)) ?? ''

/** That song is about to play, if there is one. What came after it is forgotten. */
export const headBack = () => {
  hist.length = hist.lastIndexOf(_plHistPrevKey()) + 1 || hist.length
}
