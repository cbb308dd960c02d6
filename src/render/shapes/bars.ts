import { _specCfg } from '../../audio/spectrum_config'
import { H } from '../../core/layout/layout'
import { hsla } from '../../core/text'
import { ctx } from '../loop'
import { _wvAmp, _wvBin, _wvPeaks, type Wave } from './wave'

const BARS = 48
const MOST_SEGMENTS = 42
const levels = new Float32Array(BARS)

// A column of LEDs is one path, filled with one gradient: hundreds of single segments would cost most of a frame.
// Both are made for a column one unit wide and high, once for each number of segments and each hue, and stretched.
interface Leds {
  /** Height of a segment, and of a segment with its gap. */
  height: number
  step: number
  columns: Path2D[]
  reflections: Path2D[]
}
let leds: Leds | undefined
const bodies: CanvasGradient[] = []
const mirrored: CanvasGradient[] = []

function currentLeds() {
  const height = Math.max(3, (4 * _specCfg.lineWidth) / 1.6)
  if (leds?.height !== height)
    leds = { height, step: height + Math.max(1, 0.26 * height), columns: [], reflections: [] }
  return leds
}

/** Stands on 0 and reaches up to -1. The uppermost LED has round corners. */
function column(n: number, { height, step, columns }: Leds) {
  const known = columns[n]
  if (known) return known
  const path = new Path2D()
  const h = height / step / n
  for (let k = 0; k < n - 1; k++) path.rect(0, -k / n - h, 1, h)
  const [top, bottom, x, y] = [-(n - 1) / n - h, -(n - 1) / n, 0.12, 0.42 * h]
  path.moveTo(0, bottom - y)
  path.lineTo(0, top + y)
  path.quadraticCurveTo(0, top, x, top)
  path.lineTo(1 - x, top)
  path.quadraticCurveTo(1, top, 1, top + y)
  path.lineTo(1, bottom - y)
  path.quadraticCurveTo(1, bottom, 1 - x, bottom)
  path.lineTo(x, bottom)
  path.quadraticCurveTo(0, bottom, 0, bottom - y)
  columns[n] = path
  return path
}

/** Hangs from 0 down to 1 and gets narrower. */
function reflection(n: number, { height, step, reflections }: Leds) {
  const known = reflections[n]
  if (known) return known
  const path = new Path2D()
  for (let k = 0; k < n; k++) path.rect(0.045 * k, k / n, 1 - 0.09 * k, height / step / n)
  reflections[n] = path
  return path
}

/** The gradient for a hue, from `known` if it was made before. */
function shade(known: CanvasGradient[], hue: number, end: number, from: string, to: string) {
  const made = ctx.createLinearGradient(0, 0, 0, end)
  made.addColorStop(0, from)
  made.addColorStop(1, to)
  known[hue] = made
  return made
}

/** Columns of LEDs with falling caps, on a floor that reflects them. */
export function drawBars({ cy, left, right, hue: base, span, bass, gate }: Wave) {
  const shape = currentLeds()
  const slot = (right - left) / BARS
  const floor = cy + 0.16 * H
  const tall = H * (0.96 + 0.1 * bass)
  for (let i = 0; i < BARS; i++) levels[i] = Math.min(1, _wvBin(i, BARS) * (0.35 + 0.65 * gate))
  const peaks = _wvPeaks(levels)

  const { a, d, e, f } = ctx.getTransform()
  const caps = new Path2D()
  for (let i = 0; i < BARS; i++) {
    const v = levels[i] as number
    if (v <= 0.004) continue
    const most = tall * _wvAmp(i, BARS)
    const w = Math.max(2, slot * (0.58 + 0.12 * v))
    const x = left + i * slot + (slot - w) / 2
    const hue = Math.round((((base + (i / BARS) * span) % 360) + 360) % 360)

    const n = Math.min(MOST_SEGMENTS, Math.max(1, Math.ceil((v * most) / shape.step)))
    ctx.setTransform(a * w, 0, 0, d * n * shape.step, a * x + e, d * floor + f)
    ctx.fillStyle =
      bodies[hue] ?? shade(bodies, hue, -1, hsla(hue, 100, 44, 0.55), hsla(hue + 16, 100, 75, 0.95))
    ctx.fill(column(n, shape))

    const under = Math.min(6, Math.max(3, Math.ceil(n / 2)))
    ctx.setTransform(a * w, 0, 0, d * under * shape.step, a * x + e, d * (floor + 2) + f)
    ctx.fillStyle = mirrored[hue] ?? shade(mirrored, hue, 1, hsla(hue, 100, 60, 0.16), hsla(hue, 100, 60, 0))
    ctx.fill(reflection(under, shape))

    const peak = (peaks[i] as number) * most
    if (peak <= 3) continue
    caps.moveTo(x, floor - peak - 1.8)
    caps.lineTo(x + w, floor - peak - 1.8)
  }
  ctx.setTransform(a, 0, 0, d, e, f)

  ctx.lineCap = 'round'
  const colors = ctx.createLinearGradient(left, 0, right, 0)
  for (let k = 0; k <= 8; k++) colors.addColorStop(k / 8, hsla(base + (k / 8) * span, 100, 90, 1))
  ctx.strokeStyle = colors
  ctx.globalAlpha = 0.16
  ctx.lineWidth = 4.6
  ctx.stroke(caps)
  ctx.globalAlpha = 0.95
  ctx.lineWidth = 2.4
  ctx.stroke(caps)
  ctx.globalAlpha = 1

  ctx.fillStyle = hsla(base, 92, 72, 0.2 + 0.3 * bass)
  ctx.fillRect(left, floor - 1, right - left, 1.4)
}
