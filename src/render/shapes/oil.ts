import { _LITE_GFX } from '../../core/platform/platform'
import { hsla } from '../../core/text'
import { ctx, H, W } from '../frame'
import { _wvBin, glowDisc, strokeArc, type Wave } from './wave'

const BLOBS = _LITE_GFX ? 7 : 12
const ARCS = _LITE_GFX ? 3 : 5
/** Seconds after which the blobs, which set out in a row, have spread. */
const APART = 655

/** Blobs of colour that drift like oil paint, with light that glides over them, in a dark frame. */
export function drawOil({ size, hue: base, bass, mid, treble, gate, sec }: Wave) {
  ctx.save()
  ctx.globalCompositeOperation = 'lighter'
  for (let i = 0; i < BLOBS; i++) {
    const phase = 2.399 * i + (sec + APART) * (0.055 + 0.012 * (i % 4))
    const x = W * (0.5 + 0.33 * Math.sin(phase) * (0.55 + 0.45 * mid))
    const y = H * (0.5 + 0.29 * Math.cos(1.31 * phase) * (0.6 + 0.4 * bass))
    const r = 1.5 * size * (0.09 + 0.24 * (0.55 * _wvBin(i, BLOBS) + 0.45 * mid) + 0.05 * gate)
    const hue = base + ((29 * i) % 170) - 55
    glowDisc(x, y, r, [
      [0, hsla(hue, 90, 64, 0.36)],
      [0.42, hsla(hue + 18, 94, 56, 0.2)],
    ])
    glowDisc(x - 0.26 * r, y - 0.3 * r, 0.55 * r, [
      [0, hsla(0, 0, 100, 0.1 + 0.1 * treble)],
      [0.5, hsla(hue + 30, 100, 88, 0.05)],
    ])
  }

  ctx.lineCap = 'round'
  ctx.lineWidth = Math.max(1.5, 0.0035 * H)
  for (let k = 0; k < ARCS; k++) {
    const phase = sec * (0.18 + 0.05 * k) + 1.7 * k
    const x = W / 2 + Math.cos(phase) * 0.13 * W
    const y = H / 2 + Math.sin(0.8 * phase + k) * 0.12 * H
    const r = size * (0.16 + 0.1 * ((0.37 * k) % 1))
    const from = Math.PI * (1.05 + 0.22 * k) + 0.3 * Math.sin(0.3 * sec + k)
    const light = ctx.createLinearGradient(x - r, y - r, x + r, y + r)
    light.addColorStop(0, 'rgba(0,0,0,0)')
    light.addColorStop(0.5, hsla(base + 26 * k, 100, 80, 0.16 + 0.3 * treble))
    light.addColorStop(1, 'rgba(0,0,0,0)')
    ctx.strokeStyle = light
    strokeArc(x, y, r, from, from + 0.9 + 0.5 * treble)
  }

  ctx.globalCompositeOperation = 'source-over'
  const rim = ctx.createRadialGradient(W / 2, H / 2, 0.25 * size, W / 2, H / 2, 0.72 * Math.max(W, H))
  rim.addColorStop(0, 'rgba(0,0,0,0)')
  rim.addColorStop(1, 'rgba(0,0,0,0.3)')
  ctx.fillStyle = rim
  ctx.fillRect(0, 0, W, H)
  ctx.restore()
}
