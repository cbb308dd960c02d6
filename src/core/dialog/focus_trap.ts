const STOPS = 'button, a[href], input, select, textarea, [tabindex]'

/** The modal layers that hold the focus, the newest last: it decides, and those beneath stand aside. */
let holders: HTMLElement[] = []

/** Keeps the focus inside a modal layer; what strays goes to the default element. Returns what ends it. */
export function _zvTrapFocus(layer: HTMLElement, getDefault: () => HTMLElement | null | undefined) {
  const stop = new AbortController()
  const options = { capture: true, signal: stop.signal }
  const inFront = () => holders.at(-1) === layer
  holders = [...holders, layer]

  const onFocus = (e: FocusEvent) => {
    if (inFront() && !layer.contains(e.target as Node)) getDefault()?.focus({ preventScroll: true })
  }
  const onTab = (e: KeyboardEvent) => {
    if (e.key !== 'Tab' || e.altKey || e.ctrlKey || e.metaKey || !inFront()) return
    const stops = [...layer.querySelectorAll<HTMLElement>(STOPS)].filter(
      (el) => el.tabIndex >= 0 && !el.matches(':disabled') && el.getClientRects().length,
    )
    const [first, last] = e.shiftKey ? [stops.at(-1), stops[0]] : [stops[0], stops.at(-1)]
    const now = document.activeElement as HTMLElement
    if (!first || (stops.includes(now) && now !== last)) return
    e.preventDefault()
    first.focus()
  }
  // A key that was already down opened the layer: it must not answer it too, nor while it is held.
  let fresh = false
  const onPress = (e: KeyboardEvent) => {
    fresh ||= e.type === 'keydown' && !e.repeat
    if (!fresh && /^(Enter| )$/.test(e.key)) e.preventDefault()
  }
  document.addEventListener('keydown', onPress, options)
  document.addEventListener('keypress', onPress, options)
  document.addEventListener('focusin', onFocus, options)
  document.addEventListener('keydown', onTab, options)
  return () => {
    stop.abort()
    holders = holders.filter((holder) => holder !== layer)
  }
}
