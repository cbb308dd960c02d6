import { H, W } from '../../core/layout/layout'

// A line for the graphics processor: a ribbon of triangles, two for each piece. Each corner is six numbers: its place
// on the screen, -1 to 1 both ways, and its colour with alpha.

/** Points of a line from end to end. */
export const _FX_N = 64
const LINES = 6
export const CORNER = 6
/** Share of a line over which it comes out of the dark, at either end. */
const FADE = 0.18

export interface Ribbons {
  corners: Float32Array
  /** Numbers in use. */
  end: number
}
export const ribbons = (): Ribbons => ({
  corners: new Float32Array(LINES * (_FX_N - 1) * 6 * CORNER),
  end: 0,
})

/** Red, green and blue of each whole degree. */
const hues = new Float32Array(360 * 3)
function fillHues() {
  const soft = 0.35
  const channel = (shift: number, degree: number) => {
    const k = (shift + degree / 30) % 12
    return 0.65 - soft * Math.max(-1, Math.min(k - 3, 9 - k, 1))
  }
  for (let i = 0; i < 360; i++) hues.set([channel(0, i), channel(8, i), channel(4, i)], i * 3)
}
/** Where the colour of a hue begins in the table. */
export const _fxHue = (hue: number) => (((Math.round(hue) % 360) + 360) % 360) * 3

/** The value at a share of the way from one index to the one before `to`. */
export function _fxSample(values: ArrayLike<number>, from: number, to: number, share: number) {
  const at = from + share * (to - from - 1)
  const i = Math.floor(at)
  const value = values[i] ?? 0
  return value + ((values[i + 1] ?? value) - value) * (at - i)
}

/** Adds a line through `ys`, which stand evenly between `left` and `right`, and go `half` of its width up and down: all
 *  in layout pixels. `zoom` brings it closer, as seen from the middle of the screen. */
export function _fxRibbon(
  out: Ribbons,
  ys: Float32Array,
  place: { left: number; right: number; zoom: number },
  half: number,
  hue: number,
  span: number,
  alpha: number,
) {
  if (!hues[0]) fillHues()
  const { corners } = out
  const { left, right, zoom } = place
  let at = out.end
  const put = (i: number, side: number) => {
    const share = i / (_FX_N - 1)
    const color = _fxHue(hue + span * share)
    corners[at++] = (((left + share * (right - left)) / W) * 2 - 1) * zoom
    corners[at++] = (1 - (((ys[i] as number) + side) / H) * 2) * zoom
    corners[at++] = hues[color] as number
    corners[at++] = hues[color + 1] as number
    corners[at++] = hues[color + 2] as number
    corners[at++] = alpha * Math.min(1, Math.min(share, 1 - share) / FADE)
  }
  for (let i = 0; i < _FX_N - 1; i++) {
    put(i, -half)
    put(i, half)
    put(i + 1, -half)
    put(i, half)
    put(i + 1, half)
    put(i + 1, -half)
  }
  out.end = at
}
