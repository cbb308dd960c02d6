import { _dialogClose, _zvDialogEl } from '../core/dialog/dialog'
import { addLayer, askLayer, type LayerId, layerOf, layerOpen, openLayers } from '../core/layers'
import { _rotXY } from '../core/page'
import { _pickerClose } from '../core/picker/picker'
import { _CAR_MODE } from '../core/platform/platform'
import { draggingLyrics } from '../lyrics/drag_seek/drag_seek'
import { bandFollow, bandFollowEnd } from '../render/strip'
import { _panelFromX } from './drawer/drawer'
import { setSettings } from './settings/settings'

declare global {
  interface Window {
    /** For the back keys of the shells. */
    _gbStepBack?: typeof stepBackByKey
  }
}

/** Everything is mirrored in cars, where the drawers hang on the left. */
const BACK = _CAR_MODE ? -1 : 1

/** The level that a back step would close. One whose feature never said how still keeps the step from those beneath. */
const topLevel = (): LayerId | undefined => openLayers().find((id) => !layerOf(id) || layerOf(id)?.back)

/** Closes the topmost layer, and only that. False when nothing is open. */
export function _gbStepBack(fromX?: number): boolean {
  const top = topLevel()
  if (top) askLayer(top, 'back', fromX)
  return !!top
}

/** The same for back keys: the song list, whose swipes mean its tabs, counts too. */
export const stepBackByKey = (fromX?: number) =>
  _gbStepBack(fromX) || (layerOpen('playerPanel') && askLayer('playerPanel', 'escape'))

interface Swipe {
  /** The finger that began it. Others that join in change nothing. */
  finger: number
  x: number
  y: number
  at: number
  /** What follows the finger; null where the layer has sliders of its own. */
  el: HTMLElement | null
  width: number
  moved: boolean
}
let swipe: Swipe | null = null

const fingerIn = (touches: TouchList, id: number) => [...touches].find(({ identifier }) => identifier === id)

/** The touch belongs to a slider, or to a row of things that the finger can still move the same way. */
function ownsSwipe(target: Element) {
  if (target.closest('input[type=range], [role=slider]')) return true
  for (let el: Element | null = target; el && el !== document.body; el = el.parentElement)
    if (el.scrollLeft > 0 && /auto|scroll/.test(getComputedStyle(el).overflowX)) return true
  return false
}

function _gbDown(e: TouchEvent) {
  const { target } = e
  const [touch, second] = e.touches
  if (!touch || second) return
  // Its end was never told: what the finger lay on has left the page.
  if (swipe) release(swipe, 0, 0, 0)
  const top = topLevel()
  if (!top || !(target instanceof Element) || layerOpen('skinPanel')) return
  if (target.id === 'setMask' || target.id === 'accFloatMask' || ownsSwipe(target)) return
  const el = layerOf(top)?.follows?.() ?? null
  const width = el?.offsetWidth ?? 0
  swipe = { finger: touch.identifier, ..._rotXY(touch), at: e.timeStamp, el, width, moved: false }
}

function _gbMove(e: TouchEvent) {
  const touch = swipe?.el && fingerIn(e.touches, swipe.finger)
  if (!swipe?.el || !touch) return
  const point = _rotXY(touch)
  const dx = point.x - swipe.x
  if (dx * BACK < 4 || Math.abs(dx) <= 1.5 * Math.abs(point.y - swipe.y)) return
  swipe.moved = true
  const x = _panelFromX(dx)
  swipe.el.style.transition = 'none'
  swipe.el.style.transform = `translateX(${x}px)`
  bandFollow(Math.abs(x), swipe.width)
}

function _gbUp(e: TouchEvent) {
  if (!swipe || fingerIn(e.touches, swipe.finger)) return
  const touch = fingerIn(e.changedTouches, swipe.finger)
  const { x, y } = touch ? _rotXY(touch) : swipe
  release(swipe, x - swipe.x, y - swipe.y, e.timeStamp - swipe.at)
}

function release(was: Swipe, dx: number, dy: number, ms: number) {
  swipe = null
  const far = Math.abs(dx)
  const fires =
    dx * BACK > 0 && far > 1.2 * Math.abs(dy) && (far >= 64 || (far >= 30 && ms > 0 && far / ms >= 0.5))
  if (was.moved) bandFollowEnd(fires)
  if (!fires) {
    if (was.el && was.moved) springBack(was.el)
    return
  }
  // The slide-out starts where the finger was.
  if (was.el) letGo(was.el)
  _gbStepBack(_panelFromX(dx))
}

const letGo = (el: HTMLElement) => {
  el.style.transform = ''
  el.style.transition = ''
}
function springBack(el: HTMLElement) {
  requestAnimationFrame(() => {
    el.style.transition = 'transform var(--calm) var(--ease)'
    el.style.transform = ''
  })
  setTimeout(() => {
    if (swipe?.el !== el) letGo(el)
  }, 360)
}

/** A swipe the other way, anywhere on the picture, opens the settings. */
let openFrom: { x: number; y: number } | null = null
const TAKEN = '#miniBar, #playerBtn, #mbProgress, #xfadeHud, input[type=range], [role=slider]'

function _swipeOpenStart(e: TouchEvent) {
  const [touch, second] = e.touches
  const free = !topLevel() && !layerOpen('playerPanel') && !(e.target as Element).closest?.(TAKEN)
  openFrom = free && touch && !second ? _rotXY(touch) : null
}

function _swipeOpenMove(e: TouchEvent) {
  if (draggingLyrics()) openFrom = null
  const [touch] = e.touches
  if (!openFrom || !touch) return
  const point = _rotXY(touch)
  const dx = (point.x - openFrom.x) * BACK
  const dy = point.y - openFrom.y
  if (Math.abs(dx) < 8 && Math.abs(dy) < 8) return
  if (dx <= -36 && -dx > 1.4 * Math.abs(dy)) {
    openFrom = null
    setSettings(true)
  } else if (dx > 10 || (dy > 0 && dy > Math.abs(dx))) openFrom = null // the system's own panel, or the way back
}

export function startBack() {
  addLayer('dialog', { isOpen: () => !!_zvDialogEl, back: _dialogClose })
  addLayer('zv-picker', { isOpen: () => !!document.getElementById('zv-picker'), back: _pickerClose })
  window._gbStepBack = stepBackByKey

  const on = (type: 'touchstart' | 'touchmove' | 'touchend' | 'touchcancel', run: (e: TouchEvent) => void) =>
    document.addEventListener(type, run, { passive: true })
  const forget = () => {
    openFrom = null
  }
  on('touchstart', _gbDown)
  on('touchstart', _swipeOpenStart)
  on('touchmove', _gbMove)
  on('touchmove', _swipeOpenMove)
  for (const end of ['touchend', 'touchcancel'] as const) {
    on(end, _gbUp)
    on(end, forget)
  }
}
