const SLIP = 10
const MEMORY = 350

/** Some phones send a click at the end of a scroll: lifting the finger over a switch must not flip it. */
export function startScrollGuard() {
  let start: Touch | null = null
  let moved = false
  let timer = 0
  const passive = { passive: true }

  document.addEventListener(
    'touchstart',
    (e) => {
      clearTimeout(timer)
      start = e.touches[0] ?? null
      moved = false
    },
    passive,
  )
  document.addEventListener(
    'touchmove',
    ({ touches: [now] }) => {
      if (!start || !now) return
      moved ||= Math.abs(now.clientX - start.clientX) + Math.abs(now.clientY - start.clientY) > SLIP
    },
    passive,
  )
  // Kept for a moment, since the click comes after the touch; not longer, or it would swallow the next tap.
  const forget = () => {
    clearTimeout(timer)
    timer = window.setTimeout(() => {
      moved = false
    }, MEMORY)
  }
  document.addEventListener('touchend', forget, passive)
  document.addEventListener('touchcancel', forget, passive)

  document.addEventListener(
    'click',
    (e) => {
      if (!moved || !(e.target as Element).closest?.('#settingsPanel, #setMask')) return
      moved = false
      e.preventDefault()
      e.stopPropagation()
    },
    true,
  )
}
