import { hidePanel, isShown, panelGone, showPanel } from '../../core/panel'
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
}

/** How far a drawer may stand from its place, toward the edge it came from. */
export const _panelFromX = (x: number) => (_CAR_MODE ? clamp(x, -320, 0) : clamp(x, 0, 320))

/** `onClosed` runs when the drawer is out of sight. */
export function makeDrawer(el: HTMLElement, onClosed?: () => void): Drawer {
  el.addEventListener('animationend', (e) => e.target === el && panelGone(el))
  return {
    el,
    open() {
      _panelAnim()
      showPanel(el, el)
    },
    close(fromX = 0) {
      if (!isShown(el)) return
      _panelAnim()
      el.style.setProperty('--from-x', `${_panelFromX(fromX)}px`)
      hidePanel(el, FALLBACK, onClosed)
    },
  }
}
