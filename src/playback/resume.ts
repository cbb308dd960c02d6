import type { PlaylistItem } from './list'

/** Where a song stood when its source broke off, or when it was restored without one: ▶ goes on there. */
export let leftAt: { item: PlaylistItem; sec: number } | null = null
export function setLeftAt(item: PlaylistItem, sec: number) {
  leftAt = { item, sec }
}

/** ▶: the current song goes on, whatever happened to its source. */
export function _plResume() {}
/** The page is back after an interruption: one try, 5 s later. */
export function _plResumeDelayed() {}
export function _plResumeClear() {}
/** Tells once a page, on phones, how music goes on in the background. */
export function _plCheckBgMode() {}
/** The one place that says whether music plays: buttons, bars and the system's controls follow. */
export function _plSyncPlayUi(_playing: boolean) {}
