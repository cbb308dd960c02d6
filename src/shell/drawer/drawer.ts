import { _CAR_MODE } from '../../core/platform/platform'
import { clamp } from '../../core/text'
import { _panelAnim } from '../../render/panel_anim'

/** Longer than the slide, for when its end is never told (animations off, page in the background). */
const FALLBACK = 400

export interface Drawer {
  el: HTMLElement
  open(): void
  /** `fromX`: where a swipe let go of it; the slide goes on from there. */
  close(fromX?: number): void
  /** Ends a slide-out that is under way. */
  finish(): void
}

/** How far a drawer may stand from its place, toward the edge it came from. */
export const _panelFromX = (x: number) => (_CAR_MODE ? clamp(x, -320, 0) : clamp(x, 0, 320))

export const isOpen = ({ el }: Drawer) => el.classList.contains('show') && !el.classList.contains('closing')

/** `onClosed` runs when the drawer is out of sight. */
export function makeDrawer(el: HTMLElement, onClosed: () => void = () => {}): Drawer {
  let timer = 0
  let opener: HTMLElement | null = null
  const start = (x = 0) => el.style.setProperty('--from-x', `${_panelFromX(x)}px`)

  const finish = () => {
    if (!el.classList.contains('closing')) return
    clearTimeout(timer)
    el.classList.remove('show', 'closing')
    start()
    onClosed()
    // Whoever has taken the focus meanwhile keeps it.
    const now = document.activeElement
    if (now === document.body || el.contains(now)) opener?.focus({ preventScroll: true })
  }
  el.addEventListener('animationend', (e) => {
    if (e.target === el && e.animationName === 'drawer-out') finish()
  })

  return {
    el,
    finish,
    open() {
      const before = document.activeElement as HTMLElement | null
      if (!el.classList.contains('show')) opener = before
      clearTimeout(timer)
      _panelAnim()
      el.classList.remove('closing')
      el.classList.add('show')
      start()
      if (!el.contains(before)) el.focus({ preventScroll: true })
    },
    close(fromX) {
      if (!el.matches('.show:not(.closing)')) return
      // A field that kept the focus would keep the phone's keyboard up.
      if (el.contains(document.activeElement)) (document.activeElement as HTMLElement).blur()
      _panelAnim()
      start(fromX)
      el.classList.add('closing')
      clearTimeout(timer)
      timer = window.setTimeout(finish, FALLBACK)
    },
  }
}
