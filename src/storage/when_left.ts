import { songStarted } from '../songs/events'
import { _plKey } from '../songs/key'
import { currentKey } from '../songs/list'

// What the player reads from must not be taken away under it: the element then falls silent without an error.

export const isCurrent = (key: string) => !!key && currentKey() === key

/** Does the work once another song plays; at once when another one does already. */
export function whenLeft(key: string, work: () => void) {
  if (!isCurrent(key)) return work()
  const stop = songStarted.on((item) => {
    if (_plKey(item) === key) return
    stop()
    work()
  })
}

/** Gives up an object URL of the song, which the player may still read. */
export function releaseUrl(key: string, url = '') {
  if (url.startsWith('blob:')) whenLeft(key, () => URL.revokeObjectURL(url))
}
