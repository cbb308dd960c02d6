/** One short vibration, on devices that can. */
export function _hapt(ms: number) {
  try {
    navigator.vibrate?.(Math.round(ms))
  } catch {}
}
