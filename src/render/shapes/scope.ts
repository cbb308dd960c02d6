import { features } from '../../audio/features'
import { hsla } from '../../core/text'
import { ctx, H } from '../frame'
import { _wvBin, _wvCapsule, _wvPeaks, disc, oncePerFrame, type Wave } from './wave'

const CAPSULES = 30
/** They rise quickly and fall slowly. */
const levels = new Float32Array(CAPSULES)
const follow = oncePerFrame((dt) => {
  for (let i = 0; i < CAPSULES; i++) {
    const level = levels[i] as number
    const to = Math.min(1, _wvBin(i, CAPSULES) * (0.35 + 0.65 * features.gate))
    levels[i] = level + (to - level) * Math.min(1, dt * (to > level ? 20 : 4.5))
  }
})

/** Round columns on a floor that reflects them. */
export function drawScope({ cy, left, right, hue: base, span, bass }: Wave) {
  follow()
  const peaks = _wvPeaks(levels)
  const slot = (right - left) / CAPSULES
  const w = Math.max(5, Math.min(0.72 * slot, slot - 2))
  const floor = cy + 0.18 * H
  const tall = 0.3 * H * (0.94 + 0.12 * bass)

  for (let i = 0; i < CAPSULES; i++) {
    const v = levels[i] as number
    if (v <= 0.002) continue
    const h = Math.max(3, v * tall)
    const x = left + i * slot + (slot - w) / 2
    const hue = base + (i / CAPSULES) * span

    const slice = Math.min(0.42 * h, 0.1 * H) / 3
    for (let k = 0; k < 3; k++) {
      ctx.fillStyle = hsla(hue, 100, 60, 0.09 * (1 - k / 3))
      _wvCapsule(x, floor + 2 + k * slice, w, slice, w / 2)
      ctx.fill()
    }

    const body = ctx.createLinearGradient(0, floor - h, 0, floor)
    body.addColorStop(0, hsla(hue + 18, 100, 86, 0.98))
    body.addColorStop(0.45, hsla(hue + 6, 100, 68, 0.92))
    body.addColorStop(1, hsla(hue, 100, 48, 0.8))
    ctx.fillStyle = body
    _wvCapsule(x, floor - h, w, h, w / 2)
    ctx.fill()

    const dot = Math.min(Math.max(1.4, 0.22 * w), h / 2)
    ctx.fillStyle = hsla(hue + 20, 100, 96, 0.5 + 0.35 * v)
    disc(x + w / 2, floor - h + dot, dot)

    const peak = (peaks[i] as number) * tall
    if (peak <= h + 3) continue
    ctx.fillStyle = hsla(hue, 100, 88, 0.72)
    _wvCapsule(x, floor - peak - 2, w, 2, 1)
    ctx.fill()
  }
  ctx.fillStyle = hsla(base, 90, 70, 0.16 + 0.22 * bass)
  ctx.fillRect(left, floor, right - left, 1)
}
