import { DPR, H, W } from '../../core/layout/layout'
import { POINTS } from '../shapes/mirror'
import { attribute, type Program, program } from './program'
import { FADE, type Place } from './ribbons'

// The sharp lines and the light close to them. Each place takes its light from the nearest point of a line, however
// steep and narrow the peaks are: the line is drawn stretch by stretch, each as wide as its light reaches and with a fan
// around its end, and where stretches lie over one another, the depth buffer keeps the nearest.

/** A line's light reaches so many of its widths beyond it. */
const AROUND = 5
/** How much of its colour its middle loses. */
const HEART = 0.6
/** Triangles in a fan. */
const FAN = 3
/** How much of the depth a line takes. */
const LAYER = 0.6
/** Points that are left out may lie so many layout pixels off the line, and so many of them at a time. */
const OFF = 0.2
const MOST = 8

/** What is said of a line before its points, and all that is, in rows of four numbers. */
const HEAD = 2
const ROWS = HEAD + (POINTS + 1) / 2

const STRETCH = `
attribute vec3 part; attribute vec2 stretch; varying vec4 c; varying vec4 off;
uniform vec4 line[${ROWS}]; uniform vec4 view;
vec2 point(float i) {
  vec4 two = line[${HEAD} + int(i / 2.)];
  return mod(i, 2.) < .5 ? two.xy : two.zw;
}
void main() {
  float heart = line[0].x; float reach = line[0].y; float pixels = line[0].z; float depth = line[0].w;
  float hue = line[1].x; float span = line[1].y; float light = line[1].z; float end = line[1].w;
  vec2 from = point(stretch.x);
  vec2 to = point(stretch.x + 1.);
  vec2 then = point(stretch.x + 2.) - to;
  float slope = atan((to.y - from.y) / (to.x - from.x));
  float next = then.x > 0. ? atan(then.y / then.x) : slope;
  float side = part.y > 1. ? sign(slope - next) : part.y;
  float turned = mix(slope, next, part.z);
  vec2 away = side * vec2(-sin(turned), cos(turned));
  vec2 at = mix(from, to, part.x);
  // Where the line and what is mirrored are equally near, one of them must be nearer.
  float far = depth + (abs(side) + .01 * stretch.y) * ${LAYER - 0.02};
  gl_Position = vec4(view.xy + (at + away * reach) * view.zw * vec2(1., stretch.y), far, 1.);
  off = vec4(away, reach * pixels, heart * pixels);
  float share = at.x / end;
  vec3 wheel = clamp(abs(mod(hue + span * share + vec3(0., 4., 2.), 6.) - 3.) - 1., 0., 1.);
  c = vec4(.3 + .7 * wheel, light * smoothstep(0., ${FADE}, min(share, 1. - share)));
}`
const LIT = `
precision mediump float; varying vec4 c; varying vec4 off; uniform vec4 how;
void main() {
  float far = length(off.xy);
  float way = far * off.z;
  float line = clamp(off.w - way + .5, 0., 1.) * c.a;
  vec3 color = mix(c.rgb, vec3(1.), ${HEART} * clamp(1. - way / off.w, 0., 1.));
  float fades = max(0., 1. - far);
  gl_FragColor = vec4(color * line + c.rgb * how.x * fades * fades * c.a, line);
}`

/** Each stretch with the fan at its end. A corner is five numbers: which end, which side (2 is the outer one of the bend),
 *  how far turned to the next stretch; the stretch's number, and -1 where everything is mirrored. */
function shape() {
  const one: number[] = []
  for (const end of [0, 1]) for (const side of [-1, 0, 1]) one.push(end, side, 0)
  for (let k = 0; k <= FAN; k++) one.push(1, 2, k / FAN)
  const all = [0, 3, 1, 3, 4, 1, 1, 4, 2, 4, 5, 2]
  for (let k = 0; k < FAN; k++) all.push(4, 6 + k, 7 + k)

  const stretches = 2 * (POINTS - 1)
  const count = one.length / 3
  const corners = new Float32Array(stretches * count * 5)
  const triangles = new Uint16Array(stretches * all.length)
  let at = 0
  for (let i = 0; i < stretches; i++) {
    for (let k = 0; k < all.length; k++) triangles[i * all.length + k] = i * count + (all[k] as number)
    for (let k = 0; k < one.length; k += 3) {
      for (let j = k; j < k + 3; j++) corners[at++] = one[j] as number
      corners[at++] = i >> 1
      corners[at++] = i % 2 ? -1 : 1
    }
  }
  return { corners, triangles }
}

/** `layer`: 0 for the lowest line. */
export const makeLine = (layer: number) => ({
  layer,
  /** Its head, then how far from the left end its points lie, and how high, in layout pixels. */
  rows: new Float32Array(4 * ROWS),
  /** Stretches between these points; 0 is not drawn. */
  stretches: 0,
})
export type Line = ReturnType<typeof makeLine>

/** Where the line is nearly straight, it needs few points. Colours are given in degrees. */
export function setLine(
  line: Line,
  rise: Float32Array,
  { left, right }: Place,
  width: number,
  hue: number,
  span: number,
  light: number,
) {
  const { rows, layer } = line
  const step = (right - left) / (POINTS - 1)
  let end = 0
  for (const value of [width / 2, width * (0.5 + AROUND), DPR, 1 - LAYER * (layer + 1)]) rows[end++] = value
  for (const value of [(hue % 360) / 60, span / 60, light, right - left]) rows[end++] = value
  let from = 0
  const add = (i: number) => {
    rows[end++] = i * step
    rows[end++] = rise[i] as number
    from = i
  }
  add(0)
  // So much may a straight line from there rise with each step.
  let least = Number.NEGATIVE_INFINITY
  let most = Number.POSITIVE_INFINITY
  for (let i = 1; i < POINTS; i++) {
    let way = i - from
    let slope = ((rise[i] as number) - (rise[from] as number)) / way
    if (slope < least || slope > most || way > MOST) {
      add(i - 1)
      way = 1
      slope = (rise[i] as number) - (rise[from] as number)
      least = Number.NEGATIVE_INFINITY
      most = Number.POSITIVE_INFINITY
    }
    least = Math.max(least, slope - OFF / way)
    most = Math.min(most, slope + OFF / way)
  }
  add(POINTS - 1)
  line.stretches = end / 2 - 2 * HEAD - 1
  // The last one once more: nothing bends there.
  if (end < rows.length) rows.copyWithin(end, end - 2, end)
}

type Use = (by: Program, x: number) => void

/** Returns what draws lines, the last on top: `middle` is the height from which they rise, -1 to 1, `halo` how bright the
 *  light around them is. */
export function makeLinePainter(gl: WebGLRenderingContext, use: Use) {
  const painter = program(gl, STRETCH, LIT)
  const view = gl.getUniformLocation(painter.made, 'view')
  const all = gl.getUniformLocation(painter.made, 'line')
  const { corners, triangles } = shape()
  const each = triangles.length / (POINTS - 1)
  gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, gl.createBuffer())
  gl.bufferData(gl.ELEMENT_ARRAY_BUFFER, triangles, gl.STATIC_DRAW)
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
  gl.bufferData(gl.ARRAY_BUFFER, corners, gl.STATIC_DRAW)
  attribute(gl, 'part', 3, 5)
  attribute(gl, 'stretch', 2, 5, 3)
  gl.depthFunc(gl.LEQUAL)

  return (lines: readonly Line[], { left, zoom }: Place, middle: number, halo: number) => {
    use(painter, halo)
    gl.uniform4f(view, ((left / W) * 2 - 1) * zoom, middle, (2 * zoom) / W, (2 * zoom) / H)
    gl.enable(gl.DEPTH_TEST)
    gl.clear(gl.DEPTH_BUFFER_BIT)
    for (const { rows, stretches } of lines) {
      if (!stretches) continue
      gl.uniform4fv(all, rows)
      gl.colorMask(false, false, false, false)
      gl.drawElements(gl.TRIANGLES, stretches * each, gl.UNSIGNED_SHORT, 0)
      gl.colorMask(true, true, true, true)
      gl.drawElements(gl.TRIANGLES, stretches * each, gl.UNSIGNED_SHORT, 0)
    }
    gl.disable(gl.DEPTH_TEST)
  }
}
