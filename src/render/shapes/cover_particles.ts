import { _LITE_GFX, _TOUCH_DEV } from '../../core/platform/platform'
import { readsTrue } from '../../core/reads_true'
import { hsla } from '../../core/text'
import { _specCfg } from '../../spectrum/config'
import { coverData } from '../../storage/covers'
import { ctx, H } from '../frame'
import { glowDisc, type Wave } from './wave'

/** Points along each side of the cover. */
const GRID = _LITE_GFX ? 48 : _TOUCH_DEV ? 64 : 88
/** The cover's side, in units of the space in which it turns, and how far away one looks at it. */
const PLANE = 4.8
const EYE = 5.5

interface Point {
  x: number
  y: number
  color: string
}
let points: Point[] | null = null
/** What tells the wanted cover from others. */
let wanted = ''
let loading = ''
/** Asks for the points of the playing song's cover. Those of the one before stay until they are there. */
function _cpEnsure() {
  const src = coverData()
  const name = src && `${src.length}:${src.slice(-48)}`
  if (name === wanted) return
  wanted = name
  if (!name) points = null
  else if (loading !== name) void load(src, name)
}

async function load(src: string, name: string) {
  loading = name
  const image = new Image()
  image.src = src
  const sampled = await image.decode().then(
    () => _cpSampleImage(image, GRID),
    () => null,
  )
  if (loading === name) loading = ''
  if (sampled?.length && wanted === name) points = sampled
}

const even = (channel: number) => Math.round(channel / 15) * 15

/** A point for each pixel of the shrunken picture that is neither clear nor black; null if it may not be read. */
function _cpSampleImage(image: CanvasImageSource, n: number) {
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = n
  const small = canvas.getContext('2d', { willReadFrequently: true })
  if (!small) return null
  let data: Uint8ClampedArray
  try {
    if (!readsTrue(small)) return null
    small.drawImage(image, 0, 0, n, n)
    data = small.getImageData(0, 0, n, n).data
  } catch {
    return null
  }
  const found: Point[] = []
  for (let i = 0; i < n * n; i++) {
    let [r, g, b, a] = data.subarray(i * 4, i * 4 + 4) as unknown as [number, number, number, number]
    a /= 255
    const light = (0.299 * r + 0.587 * g + 0.114 * b) / 255
    if (a < 0.05 || light < 0.025) continue
    let alpha = Math.min(1, 0.42 + 0.58 * light) * a
    if (light < 0.115) {
      // Dark parts would leave holes.
      alpha = (0.34 + 3.2 * light) * a
      r = Math.min(255, 1.7 * r + 30)
      g = Math.min(255, 1.7 * g + 24)
      b = Math.min(255, 1.7 * b + 34)
    }
    found.push({
      x: ((i % n) / (n - 1) - 0.5) * PLANE,
      y: (Math.floor(i / n) / (n - 1) - 0.5) * PLANE,
      color: `rgba(${even(r)},${even(g)},${even(b)},${alpha.toFixed(1)})`,
    })
  }
  // Points of one colour are drawn together: changing it costs more than a point.
  return found.sort((a, b) => (a.color < b.color ? -1 : 1))
}

/** The cover as a cloud of points that turns from side to side and ripples with the music. */
export function drawCoverParticles(wave: Wave) {
  _cpEnsure()
  ctx.save()
  ctx.globalCompositeOperation = 'lighter'
  // Half-way between the screen's middle and the set centre.
  const cy = H * (0.25 + 0.5 * _specCfg.centerY)
  if (points) drawPoints(points, cy, wave)
  else drawNebula(cy, wave)
  ctx.restore()
}

/** Each has its own way round the middle, and beats with its own part of the sound. */
const CLOUDS = [
  { size: 1, hue: 276, pace: 0.21, start: 3.6, by: 'bass' },
  { size: 0.84, hue: 330, pace: -0.17, start: 0.4, by: 'mid' },
  { size: 0.7, hue: 208, pace: 0.29, start: 1.7, by: 'treble' },
  { size: 0.5, hue: 24, pace: -0.37, start: 5.2, by: 'bass' },
] as const
function drawNebula(cy: number, wave: Wave) {
  const { cx, size: side, gate, sec } = wave
  for (const { size, hue, pace, start, by } of CLOUDS) {
    const angle = start + pace * sec
    const far = side * (0.2 + 0.05 * Math.sin(0.43 * sec + start))
    const x = cx + 1.35 * far * Math.cos(angle)
    const y = cy + far * Math.sin(angle + 0.5 * Math.sin(0.11 * sec))
    glowDisc(x, y, side * (0.42 + 0.16 * wave[by]) * size, [
      [0, hsla(hue, 92, 66, 0.3 + 0.2 * gate)],
      [0.48, hsla(hue + 16, 94, 58, 0.16)],
    ])
  }
}

function drawPoints(cloud: Point[], cy: number, { cx, size, bass, mid, treble, gate, sec }: Wave) {
  const unit = (0.72 * size) / PLANE
  const yaw = 0.38 * Math.sin(0.17 * sec) + 0.16
  const [sin, cos] = [Math.sin(yaw), Math.cos(yaw)]
  const deep = (0.42 * bass + 0.55 * mid + 0.18 * treble) * (1 + 1.6 * bass) * 1.6
  // Loud points grow, but leave a gap: the picture would else turn white.
  const side = (PLANE / GRID) * Math.min(0.85, 0.34 + 0.6 * bass + 0.2 * gate)
  let color = ''
  for (const point of cloud) {
    const { x, y } = point
    if (point.color !== color) ctx.fillStyle = color = point.color
    const ripple = Math.sin(2.1 * x + 1.5 * sec) * 0.055 * (0.5 + bass)
    const z = ripple + Math.sin(3.3 * x + 2.6 * y + 2.1 * sec) * 0.05 * deep
    const scale = (unit * EYE) / (EYE - x * sin - z * cos)
    const half = side / 2
    const up = y + Math.sin(2.4 * y + 1.1 * sec) * 0.03 * (0.4 + mid)
    ctx.fillRect(
      cx + (x * cos - z * sin - half) * scale,
      cy + (up - half) * scale,
      side * scale,
      side * scale,
    )
  }
}
