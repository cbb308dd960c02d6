import { DPR, H, W } from '../../core/layout/layout'
import { POINTS } from '../shapes/mirror'

// What a line adds to the glow: a strip of triangles, two corners for every other point of the line. A corner is seven
// numbers: its place on the screen, -1 to 1 both ways; its colour as a sixth of the wheel, and how strong it is; and, to
// draw the light within its ribbon, which side it lies on, how many pixels from the middle, and how many of these are lit.

/** Three bands: the upper line of each, and what lies below it. */
const RIBBONS = 6
const EVERY = 2
export const CORNER = 7
/** Share of a line over which it comes out of the dark, at either end. */
export const FADE = 0.2

/** Between two ribbons stand two corners that make the triangles there empty. */
export const ribbons = () => ({
  corners: new Float32Array(RIBBONS * (POINTS + 3) * CORNER),
  /** Numbers in use. */
  end: 0,
})
export type Ribbons = ReturnType<typeof ribbons>

/** Where lines begin and end, in layout pixels. `zoom` brings them closer, as seen from the middle of the screen. */
export interface Place {
  left: number
  right: number
  zoom: number
}

/** Adds a line to where `ys` lie, evenly from end to end, from where they lay `before`: it covers the way between, and its
 *  light is spread over it. All in layout pixels; `around` is how far the ribbon reaches beyond the line. A line without
 *  width is the soft light between both places. */
export function _fxRibbon(
  out: Ribbons,
  ys: Float32Array,
  before: Float32Array,
  { left, right, zoom }: Place,
  width: number,
  around: number,
  hue: number,
  span: number,
  alpha: number,
) {
  const { corners } = out
  const step = ((right - left) / (POINTS - 1)) * EVERY
  const first = (hue % 360) / 60
  const joint = out.end
  // Its two corners are the last of the line before and the first of this one.
  let at = joint && joint + 2 * CORNER
  for (let i = 0; i < POINTS; i += EVERY) {
    const share = i / (POINTS - 1)
    const x = left + share * (right - left)
    const y = ys[i] as number
    const way = Math.abs(y - (before[i] as number)) / 2
    const middle = (y + (before[i] as number)) / 2
    // Across the line, wherever it leads.
    const next = ys[i + EVERY] ?? y
    const last = ys[i - EVERY] ?? y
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
