import { DPR, H, W } from '../../core/layout/layout'
import { POINTS } from '../shapes/mirror'

// A line for the graphics processor: a strip of triangles, two corners for each point of the line. A corner is eight
// numbers: its place on the screen, -1 to 1 both ways; its colour with alpha; and, for a soft edge, which side of the
// line it lies on and how many pixels away.

const LINES = 6
export const CORNER = 8
/** Share of a line over which it comes out of the dark, at either end. */
const FADE = 0.18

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

/** Adds a line through `ys`, which stand evenly between `left` and `right`: all in layout pixels. `zoom` brings it
 *  closer, as seen from the middle of the screen. */
export function _fxRibbon(
  out: Ribbons,
  ys: Float32Array,
  place: { left: number; right: number; zoom: number },
  width: number,
  hue: number,
  span: number,
  alpha: number,
) {
  if (!hues[0]) fillHues()
  const { corners } = out
  const { left, right, zoom } = place
  const step = (right - left) / (POINTS - 1)
  const far = (width * DPR + 1) / 2
  const joint = out.end
  // Its two corners are the last of the line before and the first of this one.
  let at = joint && joint + 2 * CORNER
  for (let i = 0; i < POINTS; i++) {
    const share = i / (POINTS - 1)
    const x = (((left + i * step) / W) * 2 - 1) * zoom
    const y = ys[i] as number
    // Where the line is steep it must be higher to look as wide.
    const slope = ((ys[i + 1] ?? y) - (ys[i - 1] ?? y)) / (2 * step)
    const high = (far / DPR) * Math.min(6, Math.sqrt(1 + slope * slope))
    const color = _fxHue(hue + span * share)
    const strength = alpha * Math.min(1, Math.min(share, 1 - share) / FADE)
    for (let side = -1; side < 2; side += 2) {
      corners[at++] = x
      corners[at++] = (1 - ((y + side * high) / H) * 2) * zoom
      corners[at++] = hues[color] as number
      corners[at++] = hues[color + 1] as number
      corners[at++] = hues[color + 2] as number
      corners[at++] = strength
      corners[at++] = side
      corners[at++] = far
    }
  }
  if (joint) {
    corners.copyWithin(joint, joint - CORNER, joint)
    corners.copyWithin(joint + CORNER, joint + 2 * CORNER, joint + 3 * CORNER)
  }
  out.end = at
}
