import { DPR, H, W } from '../../core/layout/layout'
import { POINTS } from '../shapes/mirror'

// A line for the graphics processor: a strip of triangles, two corners for each point of the line. A corner is seven
// numbers: its place on the screen, -1 to 1 both ways; its colour as a sixth of the wheel, and how strong it is; and, to
// draw the line within its ribbon, which side it lies on, how many pixels from the middle, and how many of these are line.

/** Three bands: the upper line of each, and what lies below it. */
const LINES = 6
export const CORNER = 7
/** Share of a line over which it comes out of the dark, at either end. */
const FADE = 0.2

export interface Ribbons {
  corners: Float32Array
  /** Numbers in use. */
  end: number
  /** Of so many points of a line it takes one. */
  every: number
}
/** Between two lines stand two corners that make the triangles there empty. */
export const ribbons = (every = 1): Ribbons => ({
  corners: new Float32Array(LINES * (2 * POINTS + 2) * CORNER),
  end: 0,
  every,
})

/** Adds a line to where `ys` lie, which stand evenly between `left` and `right`, from where they lay `before`: it covers
 *  the way between, and its light is spread over it. All in layout pixels. `zoom` brings it closer, as seen from the
 *  middle of the screen; `around` is how far the ribbon reaches beyond the line. A line without width is the soft light
 *  between both places. */
export function _fxRibbon(
  out: Ribbons,
  ys: Float32Array,
  before: Float32Array,
  place: { left: number; right: number; zoom: number },
  width: number,
  around: number,
  hue: number,
  span: number,
  alpha: number,
) {
  const { corners, every } = out
  const { left, right, zoom } = place
  const step = ((right - left) / (POINTS - 1)) * every
  const first = (hue % 360) / 60
  const joint = out.end
  // Its two corners are the last of the line before and the first of this one.
  let at = joint && joint + 2 * CORNER
  for (let i = 0; i < POINTS; i += every) {
    const share = i / (POINTS - 1)
    const x = left + share * (right - left)
    const y = ys[i] as number
    const way = Math.abs(y - (before[i] as number)) / 2
    const middle = (y + (before[i] as number)) / 2
    // Across the line, wherever it leads.
    const next = ys[i + every] ?? y
    const last = ys[i - every] ?? y
    const slope = (next - last) / (2 * step)
    const steep = Math.sqrt(1 + slope * slope)
    // Wider than a bend, the ribbon would fold there.
    const bend = (steep ** 3 * step * step) / Math.abs(next - 2 * y + last)
    const reach = Math.min(width / 2 + around, Math.max(width, bend))
    const down = reach / steep
    const end = Math.min(1, Math.min(share, 1 - share) / FADE)
    const spread = width ? width / (width + way) : 1
    for (let side = -1; side < 2; side += 2) {
      corners[at++] = (((x - side * slope * down) / W) * 2 - 1) * zoom
      corners[at++] = (1 - ((middle + side * (way + down)) / H) * 2) * zoom
      corners[at++] = first + (span * share) / 60
      corners[at++] = alpha * spread * end * end * (3 - 2 * end)
      corners[at++] = side
      corners[at++] = (way + reach) * DPR
      corners[at++] = width && (way + width / 2) * DPR
    }
  }
  if (joint) {
    corners.copyWithin(joint, joint - CORNER, joint)
    corners.copyWithin(joint + CORNER, joint + 2 * CORNER, joint + 3 * CORNER)
  }
  out.end = at
}
