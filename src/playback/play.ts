import type { PlaylistItem } from './list'
import type { PlayOptions, PlayRequest } from './request'

/** Plays the entry at that index; the list is a ring. */
export function _plPlay(_i: number, _options: PlayOptions = {}) {}

/** Goes on with a request whose song's bytes have arrived, unless the user has asked for something newer:
 *    const request = playRequest()  // before the first wait
 *    …
 *    playOn(item, request)          // in place of _plPlay */
export function playOn(_item: PlaylistItem, _request: PlayRequest): boolean {
  return false
}

/** Asks the element to play, with a fade-in, and again when the system refuses. */
export function _plPlayWithRetry(_el: HTMLMediaElement, _n = 0) {}

/** The address that the element is given for an entry; may be empty. */
export function _plPickSrc(item?: PlaylistItem): string {
  return item?.url ?? ''
}

/** Where the user is heading: quick presses of next add up. */
export function _plNavIdx(): number {
  return -1
}

/** Marks the next play as the hand-over of a running mix. */
export let _plFadePass = false
export function setFadePass(on: boolean) {
  _plFadePass = on
}
