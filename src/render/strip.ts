import { band, strip, stripTrail } from '../core/layout/layout'
import { clamp } from '../core/text'
import { _skinCfg } from '../skins/skin_config'
import { drawBackdrop } from './backdrop'
import { ctx, drawOn, guarded, H, plain, t, W } from './frame'
import { milkActive, milkCanvas } from './milk/visual'
import { drawShape } from './shapes/shapes'
import { drawBgStars, drawWarpSky } from './stars'

// The picture once more, in a strip above an open sheet: the user sees there what a control does. It is laid out anew for
// the strip's wide shape, not cut from the upright picture.

/** Draws one frame of it. What fails is missing, and nothing else. */
export function bandRender() {
  if (!strip || !band.w || !band.h) return
  if (milkActive()) {
    band.fresh = true
    guarded(milkPart)
  } else {
    guarded(trailPart)
    guarded(starPart)
  }
  guarded(shapePart)
}
const onStrip = (paint: () => void) => strip && drawOn(strip.ctx, paint, band.w, band.h, band.dpr)
const trailPart = () => drawOn(stripTrail.ctx, drawTrail, band.w, band.h, band.dpr)
const starPart = () => onStrip(drawStars)
const milkPart = () => onStrip(drawMilk)
const shapePart = () => onStrip(drawShape)

/** Photo and trail add up from frame to frame, as they do on the star layer: so the photo is as bright. */
function drawTrail() {
  if (band.fresh) {
    band.fresh = false
    ctx.fillStyle = '#05060d'
    ctx.fillRect(0, 0, W, H)
  }
  ctx.fillStyle = 'rgba(0,0,0,0.16)'
  ctx.fillRect(0, 0, W, H)
  drawBackdrop()
}

function drawStars() {
  ctx.clearRect(0, 0, W, H)
  ctx.drawImage(stripTrail.canvas, 0, 0, W, H)
  if (_skinCfg.stars) drawBgStars(t)
  if (_skinCfg.meteor) {
    ctx.globalCompositeOperation = 'lighter'
    drawWarpSky(0.000001) // they fly in the main picture
  }
  plain()
}

/** The middle of the visual, in the strip's shape. */
function drawMilk() {
  const visual = milkCanvas()
  if (!visual) return
  const scale = Math.min(visual.width / W, visual.height / H)
  const [fromW, fromH] = [W * scale, H * scale]
  ctx.clearRect(0, 0, W, H)
  const [x, y] = [(visual.width - fromW) / 2, (visual.height - fromH) / 2]
  ctx.drawImage(visual, x, y, fromW, fromH, 0, 0, W, H)
}

/** The strip goes up with a sheet that a finger moves away. */
export function bandFollow(dx: number, width: number) {
  if (!band.shown || !strip) return
  const share = clamp(dx / Math.max(120, width || band.w || 320), 0, 1)
  Object.assign(strip.canvas.style, { transition: 'none', transform: `translateY(${-101 * share}%)` })
}

/** Back to its place, or away with the sheet. */
export function bandFollowEnd(closes: boolean) {
  if (!band.shown || !strip) return
  const { style } = strip.canvas
  style.transition = 'transform 0.3s var(--ease)'
  style.transform = closes ? 'translateY(-101%)' : 'none'
  setTimeout(() => Object.assign(style, { transition: '', transform: '' }), 380)
}
