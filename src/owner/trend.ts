import { clamp } from '../core/text'
import { put } from './page'

const numbers = (values: readonly (number | null | undefined)[]) =>
  values.filter((value): value is number => typeof value === 'number' && !Number.isNaN(value))

interface Line {
  values: readonly (number | null | undefined)[]
  /** Six hex digits. */
  color: string
  /** The value at the upper edge, or what it is at least. */
  max?: number
  min?: number
}

export function drawTrend(canvas: HTMLCanvasElement, { values, color, max, min = 1 }: Line) {
  const context = canvas.getContext('2d')
  if (!context) return
  const r = Math.min(2, devicePixelRatio || 1)
  const [w, h] = [canvas.clientWidth || 300, canvas.clientHeight || 56]
  if (canvas.width !== Math.round(w * r)) {
    canvas.width = Math.round(w * r)
    canvas.height = Math.round(h * r)
  }
  context.setTransform(r, 0, 0, r, 0, 0)
  context.clearRect(0, 0, w, h)
  context.lineWidth = 1
  context.strokeStyle = 'rgba(255, 255, 255, 0.08)'
  context.beginPath()
  for (const y of [h / 3, (2 * h) / 3]) {
    context.moveTo(0, y)
    context.lineTo(w, y)
  }
  context.stroke()

  const known = numbers(values)
  if (known.length < 2) return
  const top = Math.max(1e-9, max ?? Math.max(min, ...known))
  const points = known.map((value, i): [number, number] => [
    (i * w) / (known.length - 1),
    h - clamp(value / top, 0, 1) * (h - 4) - 2,
  ])
  const path = new Path2D()
  for (const [x, y] of points) path.lineTo(x, y)
  context.lineWidth = 1.7
  context.strokeStyle = color
  context.stroke(path)
  path.lineTo(w, h)
  path.lineTo(0, h)
  path.closePath()
  context.fillStyle = `${color}2e`
  context.fill(path)
  const [x, y] = points.at(-1) as [number, number]
  context.fillStyle = color
  context.beginPath()
  context.arc(x, y, 2.6, 0, 2 * Math.PI)
  context.fill()
}

/** The latest and the largest value, below the line. */
export function tellTrend(id: string, values: Line['values'], unit: string, scale = 1) {
  const known = numbers(values)
  const text = (value: number) => (value / scale).toFixed(unit === '%' ? 1 : 2) + unit
  put(`${id}Now`, known.length ? `当前 ${text(known.at(-1) as number)}` : '--')
  put(`${id}Max`, known.length ? `峰值 ${text(Math.max(...known))}` : '--')
}
