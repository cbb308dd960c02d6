import { DPR, fit, H, W } from '../../core/layout/layout'
import { makeLinePainter } from './lines'
import { attribute, type Program, program } from './program'
import { CORNER, type Ribbons } from './ribbons'

// What the layer needs of WebGL: its programs, and surfaces to draw on that can be read again.

const FLAT = `
attribute vec2 place; attribute vec2 light; attribute vec3 edge; varying vec4 c; varying vec3 e;
uniform vec2 mirror;
void main() {
  vec3 wheel = clamp(abs(mod(light.x + vec3(0., 4., 2.), 6.) - 3.) - 1., 0., 1.);
  c = vec4(.3 + .7 * wheel, light.y); e = edge; gl_Position = vec4(place.x, place.y * mirror.x + mirror.y, 0., 1.);
}`
/** A ribbon with a soft edge of `how.x` pixels. One without a line is soft light that grows towards its upper edge. */
const COLORED = `
precision mediump float; varying vec4 c; varying vec3 e; uniform vec4 how;
void main() {
  float up = .5 - .5 * e.x;
  float line = (e.z > 0. ? clamp((e.z - abs(e.x) * e.y) / how.x + .5, 0., 1.) : .15 + .85 * up * up) * c.a;
  gl_FragColor = vec4(c.rgb * line, line);
}`
const FULL = `
attribute vec2 corner; varying vec2 uv;
void main() { uv = corner * .5 + .5; gl_Position = vec4(corner, 0., 1.); }`
/** Channels have 8 bits: without the noise, soft light would stand in steps, and the last of it never fade. */
const COPY = `
precision mediump float; varying vec2 uv; uniform sampler2D from; uniform vec4 how;
void main() {
  float grain = fract(dot(mod(gl_FragCoord.xy, 16.), vec2(.7549, .5698)) + how.y) - .5;
  gl_FragColor = texture2D(from, uv) * how.x + grain / 255.;
}`
/** Bright light keeps its colour: it nears full strength and never passes it. */
const SHOW = `
precision mediump float; varying vec2 uv; uniform sampler2D from; uniform vec4 how;
void main() {
  float grain = fract(dot(mod(gl_FragCoord.xy, 16.), vec2(.7549, .5698)) + how.y) - .5;
  vec3 light = texture2D(from, uv).rgb;
  float most = max(max(light.r, light.g), max(light.b, .001));
  gl_FragColor = vec4(light * (1. - exp(-how.x * most)) / most + grain / 255., 1.);
}`
/** A Gaussian over nine pixels: between two of them, one reading gives both. */
const BLUR = `
precision mediump float; varying vec2 uv; uniform sampler2D from; uniform vec4 how;
vec4 at(float far) { return texture2D(from, uv + how.xy * far) + texture2D(from, uv - how.xy * far); }
void main() {
  gl_FragColor = how.z * (.227027027 * texture2D(from, uv) + .3162162162 * at(1.3846153846) + .0702702703 * at(3.2307692308));
}`

export interface Target {
  texture: WebGLTexture
  buffer: WebGLFramebuffer
}
export type Gpu = ReturnType<typeof makeGpu>

/** The canvas's context, made at the first call; null when the browser has no WebGL. */
export function contextOf(canvas: HTMLCanvasElement | null) {
  // WebKit on Linux shows the canvas as it is, black, in place of blending it with the picture.
  if (!canvas || (/^Apple/.test(navigator.vendor) && /^Linux/.test(navigator.platform))) return null
  const wish: WebGLContextAttributes = {
    alpha: false,
    antialias: false,
    stencil: false,
    premultipliedAlpha: false,
    preserveDrawingBuffer: false, // keeping it costs phones a copy of the screen in every frame
    powerPreference: 'high-performance',
  }
  fit({ canvas }, W, H, DPR) // while that is quick: once there is a context, a new size takes as long as all the rest
  return (canvas.getContext('webgl', wish) ??
    canvas.getContext('experimental-webgl', wish)) as WebGLRenderingContext | null
}

/** Throws when the browser has no WebGL, or its driver refuses the programs. */
export function makeGpu(canvas: HTMLCanvasElement) {
  const gl = contextOf(canvas)
  if (!gl || gl.isContextLost()) throw new Error('no WebGL')

  const wave = program(gl, FLAT, COLORED)
  const copy = program(gl, FULL, COPY)
  const show = program(gl, FULL, SHOW)
  const blur = program(gl, FULL, BLUR)
  const mirror = gl.getUniformLocation(wave.made, 'mirror')
  let used: Program | null = null
  const use = (by: Program, x: number, y = 0, z = 0) => {
    if (used !== by) gl.useProgram(by.made)
    used = by
    gl.uniform4f(by.how, x, y, z, 0)
  }

  // Each attribute keeps its buffer: nothing has to be bound anew between two draws.
  const lines = makeLinePainter(gl, use)
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 1, -1, -1, 1, 1, 1]), gl.STATIC_DRAW)
  attribute(gl, 'corner', 2)
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
  attribute(gl, 'place', 2, CORNER)
  attribute(gl, 'light', 2, CORNER, 2)
  attribute(gl, 'edge', 3, CORNER, 4)
  gl.clearColor(0, 0, 0, 1)
  gl.enable(gl.BLEND)

  const fill = (by: Program, { texture }: Target, x: number, y: number, z = 0) => {
    use(by, x, y, z)
    gl.bindTexture(gl.TEXTURE_2D, texture)
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4)
  }

  return {
    gl,
    canvas,
    /** The glow of the frames before and of this one, of this one alone, and one more to blur it. All a quarter as wide and
     *  high as the canvas. */
    targets: [] as Target[],
    width: 0,
    height: 0,

    /** Draws on a target, or on the canvas. */
    onto(target: Target | null) {
      gl.bindFramebuffer(gl.FRAMEBUFFER, target?.buffer ?? null)
    },
    copy: (from: Target, factor: number) => fill(copy, from, factor, Math.random()),
    show: (from: Target, factor: number) => fill(show, from, factor, Math.random()),
    blur: (from: Target, x: number, y: number, factor = 1) => fill(blur, from, x, y, factor),
    /** Everything is drawn once more below `middle`, upside down. `soft` is the width over which a ribbon ends, in
     *  pixels. */
    glow({ corners, end }: Ribbons, middle: number, soft: number) {
      use(wave, soft)
      gl.bufferData(gl.ARRAY_BUFFER, corners.subarray(0, end), gl.DYNAMIC_DRAW)
      gl.uniform2f(mirror, 1, 0)
      gl.drawArrays(gl.TRIANGLE_STRIP, 0, end / CORNER)
      gl.uniform2f(mirror, -1, 2 * middle)
      gl.drawArrays(gl.TRIANGLE_STRIP, 0, end / CORNER)
    },
    lines,
    /** How what is drawn joins what is there: it takes its place, unless told otherwise. */
    blend(rest: number = gl.ZERO) {
      gl.blendFunc(gl.ONE, rest)
    },
  }
}

function target(gl: WebGLRenderingContext, width: number, height: number): Target {
  const texture = gl.createTexture()
  const buffer = gl.createFramebuffer()
  gl.bindTexture(gl.TEXTURE_2D, texture)
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null)
  for (const name of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER])
    gl.texParameteri(gl.TEXTURE_2D, name, gl.LINEAR)
  for (const name of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T])
    gl.texParameteri(gl.TEXTURE_2D, name, gl.CLAMP_TO_EDGE)
  gl.bindFramebuffer(gl.FRAMEBUFFER, buffer)
  gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0)
  return { texture, buffer }
}

/** Fits canvas and targets to the picture. New targets are black. */
export function _fxResize(gpu: Gpu) {
  const { gl, canvas } = gpu
  if (!fit(gpu, W, H, DPR) && gpu.targets.length) return
  for (const { texture, buffer } of gpu.targets) {
    gl.deleteFramebuffer(buffer)
    gl.deleteTexture(texture)
  }
  gpu.width = Math.max(1, canvas.width >> 2)
  gpu.height = Math.max(1, canvas.height >> 2)
  gpu.targets = Array.from({ length: 4 }, () => target(gl, gpu.width, gpu.height))
}
