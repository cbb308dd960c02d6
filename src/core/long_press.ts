/** A press that lasts, the system's own long press, a right click, or OK held down on a remote control. None of them is
 *  a click too. Bind it before the element's own click. */
export function onLongPress(el: HTMLElement, run: () => void, ms = 650) {
  let timer = 0
  let held = false
  const end = () => {
    clearTimeout(timer)
    timer = 0
  }
  const fire = () => {
    end()
    held = true
    if (el.isConnected) run()
  }
  const begin = () => {
    end()
    held = false
    timer = window.setTimeout(fire, ms)
  }
  el.addEventListener('pointerdown', begin)
  for (const type of ['pointerup', 'pointerleave', 'pointercancel', 'blur']) el.addEventListener(type, end)
  el.addEventListener('contextmenu', (e) => {
    e.preventDefault()
    // Some systems tell of it only when the finger leaves, after the timer has.
    if (!held) fire()
  })
  // A browser presses a button as soon as Enter goes down.
  el.addEventListener('keydown', (e) => {
    if (!e.repeat) held = false
    if (e.key !== 'Enter') return
    e.preventDefault()
    if (!e.repeat) begin()
  })
  el.addEventListener('keyup', (e) => {
    if (e.key !== 'Enter' || !timer) return
    end()
    el.click()
  })
  el.addEventListener(
    'click',
    (e) => {
      if (!held) return
      held = false
      e.preventDefault()
      e.stopImmediatePropagation()
    },
    true,
  )
}
