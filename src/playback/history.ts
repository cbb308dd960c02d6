import { _plFindItemByKey, isInReach } from './reach'

// The songs that were really played: previous goes back through them while songs come at random.

const PL_HIST_MAX = 60
/** Songs that were started, oldest first, and where in them the current one stands. */
let hist: string[] = []
let pos = -1
/** Where a step back is heading, until the song there starts. */
let back = -1

/** A song starts. */
export function _plHistPush(key: string) {
  if (!key) return
  const to = back
  back = -1
  if (to >= 0 && hist[to] === key) {
    pos = to
    return
  }
  hist.length = pos + 1
  if (hist[pos] === key) return
  hist.push(key)
  hist = hist.slice(-PL_HIST_MAX)
  pos = hist.length - 1
}

/** The restored song is the first one that was played. */
export function _plHistSeed(key: string) {
  hist = key ? [key] : []
  pos = hist.length - 1
  back = -1
}

/** The song played before the current one, of those that can be heard; '' for none. */
export const _plHistPrevKey = () =>
  hist
    .slice(0, Math.max(0, pos))
    .reverse()
    .find((key) => isInReach(_plFindItemByKey(key))) ?? ''

/** Where a step back leads; '' for nowhere. Call it when that song is about to play. */
export function headBack(): string {
  const key = _plHistPrevKey()
  back = key ? hist.lastIndexOf(key, pos - 1) : -1
  return key
}
