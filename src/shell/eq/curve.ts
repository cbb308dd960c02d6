import { copyOf } from '../../core/markup'

/** From left to right 0 to 100, from -50 above to 50 below the middle line. */
type Point = readonly [x: number, y: number]

/** The curve that both equalisers draw, as an element and what paints it. */
export function makeCurve() {
  const el = copyOf('eqCurveMarkup', '.eq-curve')
  const [line, area] = el.querySelectorAll('path')
  const paint = (points: readonly Point[]) => {
    const d = through(points)
    line?.setAttribute('d', d)
    area?.setAttribute('d', `${d}V0H${points[0]?.[0] ?? 0}z`)
  }
  return { el, paint }
}

/** Smooth through every point: each is left in the direction from the one before it to the one behind it. */
function through(points: readonly Point[]) {
  const at = (i: number) => points[Math.max(0, Math.min(i, points.length - 1))] as Point
  const lean = (i: number, way: number) => {
    const [[x, y], [x0, y0], [x1, y1]] = [at(i), at(i - 1), at(i + 1)]
    return `${x + ((x1 - x0) / 6) * way} ${y + ((y1 - y0) / 6) * way}`
  }
  return points
    .map(([x, y], i) => (i ? `C${lean(i - 1, 1)} ${lean(i, -1)} ${x} ${y}` : `M${x} ${y}`))
    .join('')
}
