import { features } from '../../audio/features'
import { _specCfg } from '../../audio/spectrum_config'
import { _spectrumOn } from '../../audio/spectrum_state'
import { DPR, glow, H, W } from '../../core/layout/layout'
import { _LITE_GFX } from '../../core/platform/platform'
import { ctx, drawOn, t } from '../loop'
import { drawShape } from './shapes'

// The shape is drawn a second time, small, onto a surface that fades slowly. Laid under the sharp shape, it is a
// thick light that trails behind whatever moves.

/** The small surface's pixels for one of the screen, along each side. */
const SCALE = 0.5
/** What each frame takes from the light of those before, in parts of 255, for each pixel of a square of four. Evenly
 *  shared, 0.16 would leave the last light for ever: 3 less 16 % is rounded to 3 again. */
const FADE = [68, 32, 32, 32]
/** Shapes that are nothing but soft light: a glow on top would burn them out. */
const SOFT: ReadonlySet<string> = new Set(['aurora', 'oil', 'cover-particles'])
/** Frames of silence after which nothing is left of it. */
const FADED = 45

/** A shadow's blur is given in pixels, whatever the scale: shapes multiply it by this. */
export let _shapeScale = 1
let quiet = 0
let fade: CanvasPattern | null = null
let turn = 0
let last = 0

export function _glowAccum() {
  const { shape } = _specCfg
  if (_LITE_GFX || shape === 'custom' || SOFT.has(shape)) return
  const sounds = _spectrumOn && features.bass + features.mid + features.treble >= 0.004
  quiet = sounds ? 0 : quiet + 1
  if (quiet > FADED) return
  // Light from before a pause would flash up.
  if (t - last > 0.2) glow.ctx.clearRect(0, 0, W, H)
  last = t
  _shapeScale = SCALE
  try {
    drawOn(glow.ctx, addShape)
  } finally {
    _shapeScale = 1
  }
  ctx.save()
  ctx.globalCompositeOperation = 'lighter'
  ctx.drawImage(glow.canvas, 0, 0, W, H)
  ctx.restore()
}

function fadePattern() {
  const tile = new ImageData(2, 2)
  FADE.forEach((alpha, i) => {
    tile.data[i * 4 + 3] = alpha
  })
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 2
  canvas.getContext('2d')?.putImageData(tile, 0, 0)
  return ctx.createPattern(canvas, 'repeat')
}

function addShape() {
  fade ??= fadePattern()
  turn = (turn + 1) % 4
  const [x, y] = [turn & 1, turn >> 1]
  ctx.setTransform(1, 0, 0, 1, -x, -y)
  ctx.globalAlpha = 1
  ctx.shadowBlur = 0
  ctx.globalCompositeOperation = 'destination-out'
  ctx.fillStyle = fade as CanvasPattern
  ctx.fillRect(x, y, glow.canvas.width, glow.canvas.height)
  ctx.globalCompositeOperation = 'source-over'
  ctx.setTransform(SCALE * DPR, 0, 0, SCALE * DPR, 0, 0)
  drawShape()
}
