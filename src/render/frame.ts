import { fault } from '../core/events'
import { laidOut, DPR as pictureDpr, H as pictureH, W as pictureW, stars } from '../core/layout/layout'

// What every painter needs: where it draws, and when. A painter takes the size from here, never from the page's
// layout, so it can draw on any surface.

/** The surface that painters draw on, in layout pixels. */
export let ctx: CanvasRenderingContext2D
/** Its size in these, and its device pixels for each. */
export let W = 0
export let H = 0
export let DPR = 1

/** Seconds for which the picture has moved, and those since the last frame: 0.05 at most, also after a pause. */
export let t = 0
export let dt = 0
/** How far the picture's time is behind the page's clock: it stands still at rest, ms. */
export let behind = 0
/** Number of the frame ("picture frame number"): it changes when everything in a frame is drawn. */
export let _pfN = 0

/** Painters draw on the star layer, unless they are lent another surface. */
export function startFrame() {
  const take = () => {
    ctx = stars.ctx
    W = pictureW
    H = pictureH
    DPR = pictureDpr
  }
  take()
  laidOut.on(take)
}

/** `speed`: 1, and less on the way to a rest and back. */
export function beginFrame(passed: number, speed = 1) {
  dt = Math.min(0.05, passed) * speed
  t += dt
  behind += (1 - speed) * passed * 1000
}
/** The picture stood still for that long. */
export function stoodStill(ms: number) {
  behind += ms
}
export function endFrame() {
  _pfN++
}

/** Lends a painter another surface. Its size is that of the present one, unless it is told. */
export function drawOn(surface: CanvasRenderingContext2D, paint: () => void, w = W, h = H, dpr = DPR) {
  const ctxBefore = ctx
  const wBefore = W
  const hBefore = H
  const dprBefore = DPR
  ctx = surface
  W = w
  H = h
  DPR = dpr
  try {
    ctx.setTransform(DPR, 0, 0, DPR, 0, 0)
    plain()
    paint()
  } finally {
    ctx = ctxBefore
    W = wBefore
    H = hBefore
    DPR = dprBefore
  }
}

/** What one painter set, the next must not inherit. */
export function plain() {
  ctx.globalCompositeOperation = 'source-over'
  ctx.globalAlpha = 1
  ctx.shadowBlur = 0
}

/** A painter that fails does so sixty times a second: it is told once. */
let told = ''
export function guarded(paint: () => void) {
  try {
    paint()
  } catch (error) {
    if (told === String(error)) return
    told = String(error)
    fault('frame', error)
  }
}
