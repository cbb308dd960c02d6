import { features } from '../../audio/features'
import { layerOpen } from '../../core/layers'
import { hsla } from '../../core/text'
import { _specCfg } from '../../spectrum/config'
import { ctx, H, W } from '../frame'
import { _shapeScale, bandAt, glowDisc, lessTurns, line, oncePerFrame, TURN, type Wave } from './wave'

const RINGS = 22
const STREAKS = 26
const RAYS = 18
const GOLDEN = 2.39996
/** How much wider the rings' glow is than they are. */
const SOFT = 14

/** How far the rings and the streaks have flown, from 0 at the centre to 1 outside. They are summed up: the speed
 *  changes with every beat. */
let rings = 0
let streaks = 0
/** How far the rings have flown since the last frame. */
let flown = 0
const fly = oncePerFrame((dt) => {
  flown = dt * (0.2 + 1.4 * features.bass)
  rings = (rings + flown) % 1
  streaks = (streaks + dt * (0.55 + 0.9 * features.bass)) % 1
})

/** Rings and streaks that fly outward, rays of the spectrum, and a bright end of the tunnel. */
export function drawTunnel({ cx, cy, size, hue: base, span, bass, gate, sec }: Wave) {
  fly()
  // Beside the card of the styles the picture's upper and lower edge are in sight: it ends before them.
  const far = layerOpen('wavePanel') ? Math.min(cy, H - cy) : 0.62 * Math.hypot(W, H)
  const thick = _specCfg.lineWidth / 1.6
  ctx.lineCap = 'round'

  for (let i = 0; i < RINGS; i++) {
    const p = (i / RINGS + rings) % 1
    const alpha = Math.sin(p * Math.PI) * (0.24 + 0.76 * gate)
    if (alpha < 0.015) continue
    const r = 12 + p ** 2.2 * far
    const tilt = lessTurns(0.5 * p + 0.1 * sec) * (i % 2 ? 1 : -1)
    const width = Math.max(0.9, (0.8 + 3.4 * p) * thick)
    // The glow covers the way since the last frame: it would else keep a ring for each of them, like a record's grooves.
    const way = _shapeScale < 1 ? SOFT + 2.2 * p ** 1.2 * far * flown : 0
    ctx.lineWidth = width + way
    ctx.strokeStyle = hsla(base + p * span, 100, 52 + 30 * p, (alpha * width) / (width + way))
    ctx.beginPath()
    ctx.ellipse(cx, cy, r, r * (0.78 + 0.1 * Math.sin(sec + i)), tilt, 0, TURN)
    ctx.stroke()
  }

  const ray = (angle: number, from: number, to: number, flat: number) => {
    const x = Math.cos(angle)
    const y = Math.sin(angle) * flat
    line(cx + x * from, cy + y * from, cx + x * to, cy + y * to)
  }
  for (let i = 0; i < STREAKS; i++) {
    const p = (0.137 * i + streaks) % 1
    const from = 14 + p * p * 0.92 * far
    ctx.lineWidth = 1 + 2 * (1 - p)
    ctx.strokeStyle = hsla(base + p * span, 100, 82, 0.36 * (1 - p))
    ray(GOLDEN * i + 0.05 * sec, from, from + 8 + 46 * p, 0.8)
  }
  ctx.lineWidth = Math.max(1, 0.9 * _specCfg.lineWidth)
  for (let i = 0; i < RAYS; i++) {
    const v = bandAt(i / RAYS)
    const from = 0.09 * size
    ctx.strokeStyle = hsla(base + (i / RAYS) * span, 100, 70, 0.2 + 0.8 * v)
    ray((i / RAYS) * TURN + 0.12 * sec, from, from + (0.1 + 0.55 * v) * size * (0.4 + 0.6 * gate), 0.78)
  }

  const core = 2.2 * size * (0.05 + 0.05 * bass)
  glowDisc(cx, cy, core, [
    [0, hsla(base, 100, 88, 0.55)],
    [0.45, hsla(base + 30, 100, 70, 0.18)],
  ])
}
