import { _plAudioEl } from '../audio/element'
import { songStarted } from '../songs/events'
import { _plKey, currentItem } from '../songs/list'

// What the player reads from must not be taken away under it: the element then falls silent without an error.

export const isCurrent = (key: string) => {
  const item = currentItem()
  return !!item && _plKey(item) === key
}

/** Does the work once another song plays; at once when another one does already. */
export function whenLeft(key: string, work: () => void) {
  if (!isCurrent(key)) return work()
  const stop = songStarted.on((item) => {
    if (_plKey(item) === key) return
    stop()
    work()
  })
}

/** Gives up an object URL of the song. */
export function releaseUrl(key: string, url = '') {
  if (!url.startsWith('blob:')) return
  const release = () => URL.revokeObjectURL(url)
  if (_plAudioEl()?.src === url) whenLeft(key, release)
  else release()
}
