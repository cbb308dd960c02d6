import { clamp, hsla } from '../../core/text'
import { ctx, H, W } from '../frame'
import { currentWave, disc, line, oncePerFrame, strokeArc, TURN, thin, type Wave } from './wave'

const MOST = 190
const MOST_RINGS = 6
/** Pixels outside the surface at which a particle is given up. */
const MARGIN = 30

/** Their places are pixels of the surface, their speeds pixels a second; `life` goes from 1 to 0. */
const particles = Array.from({ length: MOST }, () => ({
  x: 0,
  y: 0,
  oldX: 0,
  oldY: 0,
  vx: 0,
  vy: 0,
  life: 0,
  hue: 0,
}))
type Particle = (typeof particles)[number]
/** So many of them live; they stand in front. */
let alive = 0
/** Those that are due; a part of one waits for the next frame. */
let due = 0
const rings: { r: number; speed: number; life: number; hue: number }[] = []

/** Embers rise, drums throw sparks out of the centre, strong ones send a ring after them. */
export function drawParticles({ cx, cy }: Wave) {
  move()
  ctx.save()
  ctx.globalCompositeOperation = 'lighter'
  for (const { r, life, hue } of rings) {
    ctx.lineWidth = 1 + 2.6 * life
    ctx.strokeStyle = hsla(hue, 100, 74, 0.3 * life)
    strokeArc(cx, cy, r)
    ctx.lineWidth = 4 * life
    ctx.strokeStyle = hsla(hue + 30, 100, 86, 0.1 * life)
    strokeArc(cx, cy, r)
  }
  for (let i = 0; i < alive; i++) {
    const { x, y, oldX, oldY, life, hue } = particles[i] as Particle
    const head = 0.6 + 1.5 * life
    ctx.lineWidth = thin(0.7 + 1.3 * life)
    ctx.strokeStyle = hsla(hue, 100, 68, 0.06 + 0.34 * life)
    line(oldX, oldY, x, y)
    ctx.fillStyle = hsla(hue, 100, 78, 0.06 + 0.16 * life)
    disc(x, y, 2.6 * head)
    ctx.fillStyle = hsla(hue, 100, 72, 0.3 + 0.7 * life)
    disc(x, y, thin(head))
  }
  ctx.restore()
}

const move = oncePerFrame((dt) => {
  const wave = currentWave()
  const { bass, gate, size, hue, span } = wave
  due += dt * (26 + 80 * bass)
  const born = Math.min(10, Math.floor(due))
  due -= born
  for (let i = 0; i < born && alive < MOST; i++) bear(particles[alive++] as Particle, wave)

  for (let i = alive - 1; i >= 0; i--) {
    const one = particles[i] as Particle
    one.oldX = one.x
    one.oldY = one.y
    one.x += one.vx * dt
    one.y += one.vy * dt
    one.vx *= 1 - 0.6 * dt
    one.vy = (one.vy + 14 * dt) * (1 - 0.6 * dt)
    one.life -= dt * (0.3 + 0.55 * gate)
    const outside = one.x !== clamp(one.x, -MARGIN, W + MARGIN) || one.y !== clamp(one.y, -MARGIN, H + MARGIN)
    if (one.life > 0 && !outside) continue
    // The last one takes its place, and the record waits for the next birth.
    particles[i] = particles[--alive] as Particle
    particles[alive] = one
  }

  if (bass > 0.42 && rings.length < MOST_RINGS && Math.random() < 0.1 + 0.2 * bass)
    rings.push({ r: 0.05 * size, speed: 170 + 330 * bass, life: 1, hue: hue + Math.random() * span })
  for (const ring of rings) {
    ring.r += ring.speed * dt
    ring.life -= 0.85 * dt
  }
  // They all live equally long: the oldest stands first.
  while (rings[0] && rings[0].life <= 0) rings.shift()
})

function bear(one: Particle, { cx, cy, bass, hue, span }: Wave) {
  one.life = 1
  one.hue = hue + Math.random() * span
  if (bass > 0.35 && Math.random() < 0.35) {
    const angle = Math.random() * TURN
    const speed = 40 + 140 * Math.random()
    one.x = cx
    one.y = cy
    one.vx = Math.cos(angle) * speed
    one.vy = Math.sin(angle) * speed
  } else {
    one.x = W * Math.random()
    one.y = H * (0.88 + 0.12 * Math.random())
    one.vx = (Math.random() - 0.5) * 14
    one.vy = -(26 + 54 * Math.random())
  }
  one.oldX = one.x
  one.oldY = one.y
}
