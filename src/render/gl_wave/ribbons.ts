import { DPR, H, W } from '../../core/layout/layout'
import { POINTS } from '../shapes/mirror'

// A line for the graphics processor: a strip of triangles, two corners for each point of the line. A corner is nine
// numbers: its place on the screen, -1 to 1 both ways; its colour with alpha; and, to draw the line within its ribbon,
// which side it lies on, how many pixels from the middle, and how many of these are line.

/** Three bands: two lines of each, and what lies between them. */
const LINES = 9
export const CORNER = 9
/** Share of a line over which it comes out of the dark, at either end. */
const FADE = 0.2

export interface Ribbons {
  corners: Float32Array
  /** Numbers in use. */
  end: number
}
/** Between two lines stand two corners that make the triangles there empty. */
export const ribbons = (): Ribbons => ({
  corners: new Float32Array(LINES * (2 * POINTS + 2) * CORNER),
  end: 0,
})

/** Red, green and blue of each whole degree. */
const hues = new Float32Array(360 * 3)
function fillHues() {
  const channel = (shift: number, degree: number) => {
    const k = (shift + degree / 30) % 12
    return 0.65 - 0.35 * Math.max(-1, Math.min(k - 3, 9 - k, 1))
  }
  for (let i = 0; i < 360; i++) hues.set([channel(0, i), channel(8, i), channel(4, i)], i * 3)
}
/** Where the colour of a hue begins in the table. */
export const _fxHue = (hue: number) => (((Math.round(hue) % 360) + 360) % 360) * 3

/** Adds a line to where `ys` lie, which stand evenly between `left` and `right`, from where they lay `before`: it covers
 *  the way between, and its light is spread over it. All in layout pixels. `zoom` brings it closer, as seen from the
 *  middle of the screen; `around` is how far the ribbon reaches beyond the line. */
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
  if (!hues[0]) fillHues()
  const { corners } = out
  const { left, right, zoom } = place
  const step = (right - left) / (POINTS - 1)
  const joint = out.end
  // Its two corners are the last of the line before and the first of this one.
  let at = joint && joint + 2 * CORNER
  for (let i = 0; i < POINTS; i++) {
    const share = i / (POINTS - 1)
    const x = left + i * step
    const y = ys[i] as number
    const way = Math.abs(y - (before[i] as number)) / 2
    const middle = (y + (before[i] as number)) / 2
    // Across the line, wherever it leads.
    const next = ys[i + 1] ?? y
    const last = ys[i - 1] ?? y
    const slope = (next - last) / (2 * step)
    const steep = Math.sqrt(1 + slope * slope)
    // Wider than a bend, the ribbon would fold there.
    const bend = (steep ** 3 * step * step) / Math.abs(next - 2 * y + last)
    const down = Math.min(width / 2 + around, Math.max(width, bend)) / steep
    const color = _fxHue(hue + span * share)
    const end = Math.min(1, Math.min(share, 1 - share) / FADE)
    const strength = (alpha * end * end * (3 - 2 * end) * width) / (width + way)
    for (let side = -1; side < 2; side += 2) {
      corners[at++] = (((x - side * slope * down) / W) * 2 - 1) * zoom
      corners[at++] = (1 - ((middle + side * (way + down)) / H) * 2) * zoom
      corners[at++] = hues[color] as number
      corners[at++] = hues[color + 1] as number
      corners[at++] = hues[color + 2] as number
      corners[at++] = strength
      corners[at++] = side
      corners[at++] = (way + width / 2 + around) * DPR
      corners[at++] = (way + width / 2) * DPR
    }
  }
  if (joint) {
    corners.copyWithin(joint, joint - CORNER, joint)
    corners.copyWithin(joint + CORNER, joint + 2 * CORNER, joint + 3 * CORNER)
  }
  out.end = at
}
