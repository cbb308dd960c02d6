import { hsla } from '../../core/text'
import { _specCfg } from '../../spectrum/config'
import { ctx } from '../frame'
import { _wvBin, _wvPeaks, disc, glowDisc, line, reach, strokeArc, TURN, type Wave } from './wave'

const BARS = 48
const levels = new Float32Array(BARS)

/** Bars that grow out of a circle: the deepest at the top, the highest at the bottom, both halves alike. */
export function drawRing({ cx, cy, size, hue: base, span, gate }: Wave) {
  const radius = 0.185 * size
  const longest = 0.2 * size
  for (let i = 0; i < BARS; i++) levels[i] = Math.min(1, _wvBin(i, BARS) * (0.45 + 0.55 * gate))
  const peaks = _wvPeaks(levels)
  const width = Math.max(2, (0.62 * TURN * radius) / (2 * BARS))

  const light = [
    [0, hsla(base + 60, 100, 62, 0.08 + 0.06 * gate)],
    [0.7, hsla(base + 120, 100, 60, 0.04)],
  ] as const
  glowDisc(cx, cy, 2.2 * radius, light, 0.12 * radius)
  ctx.lineCap = 'round'
  ctx.lineWidth = Math.max(3, 2.6 * _specCfg.lineWidth)
  ctx.strokeStyle = hsla(base, 80, 62, 0.1 + 0.1 * gate)
  strokeArc(cx, cy, radius)
  ctx.lineWidth = 1
  ctx.strokeStyle = hsla(base, 80, 72, 0.26 + 0.22 * gate)
  strokeArc(cx, cy, radius)

  for (let i = 0; i < BARS; i++) {
    const v = levels[i] as number
    if (v <= 0.004) continue
    const most = longest * reach(i, BARS)
    const end = radius + v * most
    const peak = (peaks[i] as number) * most
    const hue = base + (i / BARS) * span
    const angle = (i / (BARS - 1)) * Math.PI
    ctx.lineWidth = width * (0.8 + 0.5 * v)
    ctx.strokeStyle = hsla(hue, 100, 62 + 16 * v, 0.55 + 0.42 * v)
    ctx.fillStyle = hsla(hue, 100, 88, 0.85)
    const y = -Math.cos(angle)
    for (const x of [Math.sin(angle), -Math.sin(angle)]) {
      line(cx + x * radius, cy + y * radius, cx + x * end, cy + y * end)
      const far = radius + peak + 3
      if (peak > 3) disc(cx + x * far, cy + y * far, Math.max(1, 0.34 * width))
    }
  }
}
