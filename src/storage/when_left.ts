import { event } from '../core/events'
import { songStarted } from '../songs/events'
import { _plKey } from '../songs/key'
import { currentKey } from '../songs/list'

// What the player reads from must not be taken away under it: the element then falls silent without an error.

export const isCurrent = (key: string) => !!key && currentKey() === key

/** The song that fades out while the next one plays already. */
let fading = ''
const faded = event('faded')
export function stillReads(key: string) {
  fading = key
}
export function letGo(key: string) {
  if (fading !== key) return
  fading = ''
  faded()
}

/** Does the work once another song plays and this one has faded out; at once when nothing reads it. */
export function whenLeft(key: string, work: () => void) {
  if (key && key === fading) {
    const stop = faded.on(() => {
      stop()
      whenLeft(key, work)
    })
    return
  }
  if (!isCurrent(key)) return work()
  const stop = songStarted.on((item) => {
    if (_plKey(item) === key) return
    stop()
    whenLeft(key, work)
  })
}

/** Gives up an object URL of the song, which the player may still read. */
export function releaseUrl(key: string, url = '') {
  if (url.startsWith('blob:')) whenLeft(key, () => URL.revokeObjectURL(url))
}
