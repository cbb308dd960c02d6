import { clamp } from '../core/text'
import type { Frame } from './frame'

// The glow of discs, dots and rings: soft images, made once for each colour and shape and stretched to the size. The
// browser's own shadows cost twenty times as much.

const SIZE = 128
/** Kept at a time, and made in one frame at most. */
const MOST = 240
const NEW = 20
/** Widths of the blur that are told apart. */
const STEPS = 24

const images = new Map<string, HTMLCanvasElement>()
let made = 0
export const beginLight = () => {
  made = 0
}

/** How much light is left at a distance from the edge, in blurs. */
const edge = (x: number) => clamp((1 / (1 + Math.exp(3.4 * x)) - 0.032) / 0.968, 0, 1)
const line = (x: number) => Math.max(0, (Math.exp(-2 * x * x) - 0.135) / 0.865)

/** `step` of STEPS is the part of the image's radius at which the thing itself ends. */
function softImage(ring: boolean, colour: string, step: number) {
  const key = `${ring ? 1 : 0}${step} ${colour}`
  const known = images.get(key)
  if (known || made >= NEW) return known
  made++
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = SIZE
  const pen = canvas.getContext('2d') as CanvasRenderingContext2D
  const r = SIZE / 2
  const light = pen.createRadialGradient(r, r, 0, r, r, r)
  const [end, blur] = [step / STEPS, 1 - step / STEPS]
  for (let i = 0; i <= 32; i++) {
    const x = (i / 32 - end) / blur
    const left = ring ? line(x) : edge(x) / edge(-end / blur)
    light.addColorStop(i / 32, `rgba(0,0,0,${i < 32 ? left.toFixed(3) : 0})`)
  }
  pen.fillStyle = light
  pen.fillRect(0, 0, SIZE, SIZE)
  pen.globalCompositeOperation = 'source-in'
  pen.fillStyle = colour
  pen.fillRect(0, 0, SIZE, SIZE)
  if (images.size >= MOST) images.delete(images.keys().next().value as string)
  images.set(key, canvas)
  // A computer that wakes, or a graphics driver that starts anew, empties every canvas.
  canvas.oncontextrestored = () => images.delete(key)
  return canvas
}

/** Lays the glow of a disc of radius `r` around a point, or that of a ring whose line has a `width`. */
export function glowAround(
  { pen }: Frame,
  x: number,
  y: number,
  r: number,
  blur: number,
  colour: string,
  width = 0,
) {
  const step = clamp(Math.round((STEPS * r) / (r + blur)), 1, STEPS - 1)
  const image = softImage(width > 0, colour, step)
  if (!image) return
  // What is small against its blur spreads its light thin, but never so thin that nobody sees it.
  const strength = Math.sqrt(width ? Math.min(1, (0.8 * width) / blur) : 1 - Math.exp(-2 * (r / blur) ** 2))
  const alpha = pen.globalAlpha
  const half = (r * STEPS) / step
  pen.globalAlpha = alpha * strength
  pen.drawImage(image, x - half, y - half, 2 * half, 2 * half)
  pen.globalAlpha = alpha
}
