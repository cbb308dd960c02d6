import { listChanged } from '../songs/events'
import { _plItems } from '../songs/list'

export let _plLibReadyResolve = () => {}
/** Opens once the start has ended its search for stored songs, with or without success. Whoever needs the restored
 *  list, or writes what the restore reads, waits for it. */
export const _plLibReady = new Promise<void>((resolve) => {
  _plLibReadyResolve = resolve
})

/** Stored songs are still looked for, also by a search that the start has no longer waited for: an empty list does not
 *  mean that there are none. Null once that has ended. */
export let songsComing: Promise<void> | null = null
let came = () => {}
export function awaitSongs() {
  songsComing = new Promise((resolve) => {
    came = resolve
  })
}
export function songsCame() {
  songsComing = null
  came()
  if (!_plItems.length) listChanged() // now it is known
}
