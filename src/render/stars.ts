import { laidOut } from '../core/layout/layout'
import { _LITE_GFX } from '../core/platform/platform'
import { clamp } from '../core/text'
import { _skinCfg } from '../skins/skin_config'
import { ctx, DPR, H, W } from './frame'

// The sky: fixed stars that twinkle and drift a little, and stars that fly out of the middle towards the viewer.
// Both are laid out from one seed, so the sky looks the same at every start.

const STAR_COUNT = _LITE_GFX ? 240 : 520
const BG_STAR_COUNT = _LITE_GFX ? 260 : 560
const SEED = 1337
/** Nearer than this a flying star has passed. */
const PASSED = 0.12
const FASTEST = 2

interface WarpStar {
  x: number
  y: number
  /** 1 is farthest; `pz` is where it was a frame ago, and where its streak begins. */
  z: number
  pz: number
  size: number
  tw: number
  warm: boolean
  colour: string
  /** Which of the few strokes draws it, where stars are drawn together; -1 is none. */
  stroke: number
}
interface BgStar {
  nx: number
  ny: number
  /** How much it moves with the drift. */
  depth: number
  tw: number
  twSpeed: number
  phase: number
  size: number
  colour: string
}

export let STARS: WarpStar[] = []
export let BG_STARS: BgStar[] = []
/** Raised with every new layout: what was drawn from the old one is stale. */
let layout = 0

export function startStars() {
  setTimeout(initStars) // a thousand stars are a piece of work of their own
  laidOut.on(({ resized }) => resized && initStars())
}

/** Mulberry32 */
function seeded(seed: number) {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
}

/** Setting a colour costs more than drawing a star: there are few, and stars of one colour are drawn in a row. */
const byColour = (a: { colour: string }, b: { colour: string }) => (a.colour < b.colour ? -1 : 1)
const shade = (hue: number, saturation: number) => `hsl(${Math.round(hue / 6) * 6},${saturation}%,92%)`

/** The order of the draws makes the sky what it is. */
export function initStars() {
  const draw = seeded(SEED)
  layout++
  STARS = Array.from({ length: STAR_COUNT }, () => {
    const warm = draw() < 0.08
    const z = 0.1 + 0.9 * draw()
    const [x, y] = [draw() - 0.5, draw() - 0.5]
    const size = 0.4 + draw() * draw() * 2.6
    const tw = 0.5 + 0.5 * draw()
    const colour = warm ? shade(10 + 20 * draw(), 70) : shade(200 + 40 * draw(), 50)
    return { x, y, z, pz: z, size, tw, warm, colour, stroke: -1 }
  }).sort(byColour)
  BG_STARS = Array.from({ length: BG_STAR_COUNT }, () => {
    const warm = draw() < 0.08
    const [nx, ny] = [draw(), draw()]
    const size = 0.25 + draw() * draw() * 1.9
    const [depth, tw, twSpeed, phase] = [0.6 + 0.6 * draw(), 0.35 + 0.5 * draw(), 0.4 + 1.8 * draw(), draw()]
    const colour = warm ? shade(10 + 20 * draw(), 70) : shade(205 + 35 * draw(), 35)
    return { nx, ny, depth, tw, twSpeed, phase: 2 * Math.PI * phase, size, colour }
  }).sort(byColour)
  inRows = Array.from({ length: ROWS }, (_, row) =>
    BG_STARS.filter(({ ny }) => Math.floor(ny * ROWS) === row),
  )
}

// The flight

const _warpSpeed = () => Math.min(FASTEST, _skinCfg.meteorSpeed || 0)

/** Weaker devices draw all stars in four strokes: cold and warm ones, far and near. */
const STROKES = [
  { style: 'rgba(110,180,255,0.26)', width: 0.9 },
  { style: 'rgba(255,170,110,0.26)', width: 0.9 },
  { style: 'rgba(150,210,255,0.95)', width: 1.8 },
  { style: 'rgba(255,195,130,0.95)', width: 1.8 },
]

/** Moves the flying stars and draws them. Wants additive composition. */
export function drawWarpSky(dt: number) {
  const step = _warpSpeed() * Math.max(dt, 0.0001)
  ctx.lineCap = 'round'
  if (_LITE_GFX) drawBatched(step)
  else {
    let colour = ''
    for (const star of STARS) {
      if (!fly(star, step) || isOutside(star)) continue
      if (star.colour !== colour) ctx.strokeStyle = colour = star.colour
      drawStreak(star)
    }
    ctx.globalAlpha = 1
  }
}

/** False when the star has just passed; it begins anew, far away. */
function fly(star: WarpStar, step: number) {
  star.pz = star.z
  star.z -= step
  if (star.z > PASSED) return true
  star.x = Math.random() - 0.5
  star.y = Math.random() - 0.5
  star.z = star.pz = 1
  star.size = 0.4 + Math.random() * Math.random() * 2.6
  return false
}

/** Has left the screen: where it was a frame ago lies nearer to the middle. */
const isOutside = ({ x, y, pz }: WarpStar) => {
  const from = (0.9 * Math.max(W, H)) / pz
  return Math.abs(x) * from > W / 2 + 4 || Math.abs(y) * from > H / 2 + 4
}

/** The way of a star since the last frame, as a line of that width. It begins where the round end of the last line
 *  stopped: the trail keeps the old lines, and where two overlap they would shine like beads on a string. */
function trace({ x, y, z, pz }: WarpStar, width: number) {
  const focus = 0.9 * Math.max(W, H)
  const way = Math.sqrt(x * x + y * y) * (focus / z - focus / pz)
  const from = focus / pz + (way ? Math.min(1, (0.75 * width) / way) * (focus / z - focus / pz) : 0)
  ctx.moveTo(W / 2 + x * from, H / 2 + y * from)
  // A line without length would not be drawn: stars that hardly move are dots.
  ctx.lineTo(W / 2 + (x * focus) / z + 0.01, H / 2 + (y * focus) / z)
}

function drawStreak(star: WarpStar) {
  const near = 1 - star.z
  const bright = (0.12 + 0.88 * near) * star.tw
  const width = 0.4 + near * 1.7 * star.size
  ctx.globalAlpha = 0.9 * bright
  ctx.lineWidth = width
  ctx.beginPath()
  trace(star, width)
  ctx.stroke()
  if (star.z >= 0.4) return
  // What comes close has a bright core.
  ctx.globalAlpha = bright
  ctx.lineWidth = width / 2
  ctx.stroke()
}

function drawBatched(step: number) {
  for (const star of STARS) {
    const flies = (fly(star, step) || step === 0) && !isOutside(star)
    star.stroke = flies ? (star.warm ? 1 : 0) + (star.z < 0.5 ? 2 : 0) : -1
  }
  STROKES.forEach(({ style, width }, stroke) => {
    ctx.strokeStyle = style
    ctx.lineWidth = width
    ctx.beginPath()
    for (const star of STARS) if (star.stroke === stroke) trace(star, width)
    ctx.stroke()
  })
}

// The fixed stars

/** The sky drifts as if the camera swayed a little. */
const driftX = (now: number) => Math.sin(0.2 * now) * 0.012 * W
const driftY = (now: number) => Math.cos(0.14 * now) * 0.015 * H

export function drawBgStars(now: number) {
  ctx.globalCompositeOperation = 'source-over'
  if (_LITE_GFX) drawBaked(now)
  else drawRows(now)
  ctx.globalAlpha = 1
}

/** Larger stars have light around them. */
const LIGHT = [
  { wide: 2.4, alpha: 0.05 },
  { wide: 1.7, alpha: 0.06 },
]

function drawStars(pen: CanvasRenderingContext2D, sky: BgStar[], now: number, panX: number, panY: number) {
  let last = ''
  // Round dots of lines without length: filled circles take three times as long, pictures six times.
  pen.lineCap = 'round'
  for (const { nx, ny, depth, tw, twSpeed, phase, size, colour } of sky) {
    const x = nx * W + panX * depth
    const y = ny * H + panY * depth
    const bright = clamp(tw * (0.45 + 0.55 * Math.sin(now * twSpeed + phase)) * 0.8, 0, 1)
    if (colour !== last) pen.strokeStyle = last = colour
    pen.beginPath()
    pen.moveTo(x, y)
    pen.lineTo(x + 0.01, y)
    if (size > 1.1)
      for (const { wide, alpha } of LIGHT) {
        pen.globalAlpha = alpha * bright
        pen.lineWidth = 2 * wide * size
        pen.stroke()
      }
    pen.globalAlpha = bright
    pen.lineWidth = 2 * size
    pen.stroke()
  }
}

// The sky is made of pictures, one below the other, and each frame renews one of them: the trail of the star layer
// smooths the steps. Star by star, the sky would cost more than everything else in a frame.

const ROWS = 8
let inRows: BgStar[][] = []

interface Sky {
  rows: CanvasRenderingContext2D[]
  /** Height of a row without what it shares with its neighbours, and that, in device pixels. */
  high: number
  over: number
  due: number
}

function drawRows(now: number) {
  const sky = skies.now() ?? skies.add(newSky())
  sky.rows.forEach(({ canvas }, row) => {
    ctx.drawImage(canvas, 0, (row * sky.high - sky.over) / DPR, canvas.width / DPR, canvas.height / DPR)
  })
  // After it was shown: a picture that is still being drawn would have to be waited for.
  drawRow(sky, sky.due, now)
  sky.due = (sky.due + 1) % ROWS
}

/** Its rows come one with each frame: all at once would hold up the first. */
function newSky(): Sky {
  // Stars drift beyond their row.
  return { rows: [], high: Math.ceil((H * DPR) / ROWS), over: Math.ceil((0.02 * H + 8) * DPR), due: 0 }
}

function drawRow({ rows, high, over }: Sky, row: number, now: number) {
  rows[row] ??= newCanvas(high + 2 * over).getContext('2d') as CanvasRenderingContext2D
  const pen = rows[row]
  pen.setTransform(1, 0, 0, 1, 0, 0)
  pen.clearRect(0, 0, pen.canvas.width, pen.canvas.height)
  pen.setTransform(DPR, 0, 0, DPR, 0, over - row * high)
  drawStars(pen, inRows[row] ?? [], now, driftX(now), driftY(now))
}

/** What was drawn for a size: one for the main picture and one for the strip above a sheet. */
function perSize<T>() {
  const made = new Map<string, T>()
  const key = () => `${Math.round(W)} ${Math.round(H)} ${layout} ${DPR}`
  return {
    now: () => made.get(key()),
    add(one: T) {
      if (made.size === 2) made.delete(made.keys().next().value as string)
      made.set(key(), one)
      return one
    },
  }
}
const skies = perSize<Sky>()

// Weaker devices draw the fixed stars into a picture, now and then, and fade from the last one to the next.

const REBAKE_SEC = 2.5
const FADE_SEC = 1

interface Baked {
  cur: HTMLCanvasElement
  /** Fades out, and takes the next picture. */
  prev: HTMLCanvasElement
  at: number
  fades: boolean
}
const baked = perSize<Baked>()

function newCanvas(height = Math.round(H * DPR)) {
  const cv = document.createElement('canvas')
  cv.width = Math.max(1, Math.round(W * DPR))
  cv.height = Math.max(1, height)
  return cv
}

function bake(cv: HTMLCanvasElement, now: number) {
  const pen = cv.getContext('2d') as CanvasRenderingContext2D
  pen.setTransform(DPR, 0, 0, DPR, 0, 0)
  pen.clearRect(0, 0, W, H)
  drawStars(pen, BG_STARS, now, 0, 0)
}

function bakedNow(now: number): Baked {
  let pair = baked.now()
  if (!pair) {
    pair = baked.add({ cur: newCanvas(), prev: newCanvas(), at: now, fades: false })
    bake(pair.cur, now)
  } else if (now - pair.at >= REBAKE_SEC) {
    Object.assign(pair, { cur: pair.prev, prev: pair.cur, at: now, fades: true })
    bake(pair.cur, now)
  }
  return pair
}

function drawBaked(now: number) {
  const pair = bakedNow(now)
  // A little larger than the screen, so that the drift never shows an edge.
  const [x, y, w, h] = [driftX(now) - 0.025 * W, driftY(now) - 0.025 * H, 1.05 * W, 1.05 * H]
  const shown = pair.fades ? Math.min(1, (now - pair.at) / FADE_SEC) : 1
  // Both at full strength would shine brighter than either, and drop at the end of the fade.
  ctx.globalAlpha = 1 - shown
  if (shown < 1) ctx.drawImage(pair.prev, x, y, w, h)
  ctx.globalAlpha = shown
  ctx.drawImage(pair.cur, x, y, w, h)
}
