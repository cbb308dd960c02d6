/** The soft pause: the sound fades out, then the element pauses. */
export function _plPause() {}
/** Ramps the output gain; false when the element plays without the audio graph. */
export function _zvGainFadeTo(_to: number, _ms: number): boolean {
  return false
}
/** Ramps the element's own volume. */
export function _zvVolFade(
  _el: HTMLMediaElement | null,
  _to: number,
  _ms: number,
  _done?: () => void,
): boolean {
  return false
}
/** The element's volume between fades. */
export function _zvVolBase(): number {
  return 1
}
/** The output gain's value; null when the element plays without the audio graph. */
export function _zvGainNow(): number | null {
  return null
}
export function startFades() {}
