/** A short vibration, on devices that can, or several with pauses between them. */
export function _hapt(ms: number | number[]) {
  try {
    navigator.vibrate?.(ms)
  } catch {}
}
