import { hsla } from '../../core/text'
import { ctx } from '../frame'
import { bandAt, glowDisc, strokeArc, TURN, type Wave } from './wave'

/** Radius, how far a value pushes an arc outward and how far the part of the sound widens the ring (all as shares of
 *  the whole), turns in radians a second, and the first arc's place. */
const RINGS = [
  { radius: 0.52, arcs: 28, push: 0.1, widen: 0.1, width: 2, turn: 0.1, start: 0, hue: 0, by: 'bass' },
  {
    radius: 0.74,
    arcs: 36,
    push: 0.14,
    widen: 0.08,
    width: 2.8,
    turn: -0.24,
    start: 1.4,
    hue: 70,
    by: 'mid',
  },
  {
    radius: 0.96,
    arcs: 24,
    push: 0.18,
    widen: 0.06,
    width: 4.2,
    turn: 0.38,
    start: 2.9,
    hue: 150,
    by: 'treble',
  },
] as const

/** Three rings of arcs for the deep, middle and high sounds, a comet around them, and a core that beats. */
export function drawNeonRing(wave: Wave) {
  const { cx, cy, size, hue: base, span, bass, gate, sec } = wave
  const whole = 0.3 * size
  ctx.lineCap = 'round'
  for (const ring of RINGS) {
    const slot = TURN / ring.arcs
    const radius = whole * ring.radius * (1 + wave[ring.by] * ring.widen)
    for (let i = 0; i < ring.arcs; i++) {
      const v = bandAt(i / ring.arcs)
      const from = sec * ring.turn + ring.start + i * slot
      const to = from + slot * (0.52 + 0.4 * v * (0.55 + 0.45 * gate))
      const r = radius + v * whole * ring.push
      const hue = base + ring.hue + (i / ring.arcs) * span
      ctx.lineWidth = ring.width * (1.8 + 1.5 * v)
      ctx.strokeStyle = hsla(hue, 100, 62, 0.22 + 0.26 * v)
      strokeArc(cx, cy, r, from, to)
      ctx.lineWidth = ring.width * (0.8 + 0.9 * v)
      ctx.strokeStyle = hsla(hue, 100, 62 + 28 * v, 0.75 + 0.25 * v)
      strokeArc(cx, cy, r, from, to)
    }
  }

  ctx.lineWidth = 2.4
  for (let i = 0; i < 12; i++) {
    const from = 1.15 * sec - 0.13 * i
    ctx.strokeStyle = hsla(base + 40 + 2 * i, 100, 80, 0.5 * (1 - i / 12))
    strokeArc(cx, cy, 1.07 * whole, from, from + 0.14)
  }
  const core = whole * (0.18 + 0.12 * bass)
  glowDisc(cx, cy, 2.2 * core, [[0, hsla(base + 30, 100, 82, 0.34 + 0.28 * bass)]])
}
