/** A menu that opens under a held mouse keeps the release for itself. Whoever follows the mouse hears that the system has
 *  taken it away, or a slider, a row or a lyric would go on with a hand that holds nothing. */
export function startLostRelease() {
  const held = new Set<number>()
  addEventListener('pointerdown', (e) => held.add(e.pointerId), true)
  for (const type of ['pointerup', 'pointercancel'] as const)
    addEventListener(type, (e) => held.delete(e.pointerId), true)
  addEventListener('lostpointercapture', (e) => {
    if (!e.buttons && held.has(e.pointerId)) e.target?.dispatchEvent(new PointerEvent('pointercancel', e))
  })
}
