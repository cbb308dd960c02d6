/** The song is to go on with the user's next touch. */
export let _rtBgPending = false
/** When a touch last resumed the song, ms: the click of the same tap must not pause it again. */
export const _rtBgResumeAt = 0

export function setRtBgPending(pending: boolean) {
  _rtBgPending = pending
}
export function startBackground() {}
