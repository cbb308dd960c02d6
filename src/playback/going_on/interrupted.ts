import type { PlaylistItem } from '../../songs/list'

// What ▶ goes on with when the player has nothing ready.

/** Where a song stood when its source broke off, or when it was restored without one. */
export let leftAt: { item: PlaylistItem; sec: number } | null = null
export function setLeftAt(item: PlaylistItem, sec: number) {
  leftAt = { item, sec }
}

/** The last song is on its way back; null once that has ended. */
export let restoring: Promise<void> | null = null
export function setRestoring(work: Promise<void>) {
  restoring = work.finally(() => {
    restoring = null
  })
}

/** The background has taken the sound away: the song is to go on with the user's next touch. */
export let _rtBgPending = false
export function setRtBgPending(pending: boolean) {
  _rtBgPending = pending
}
