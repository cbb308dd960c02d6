import { DPR, H, W } from '../../core/layout/layout'
import { CORNER, type Ribbons } from './ribbons'

// What the layer needs of WebGL: three programs, and surfaces to draw on that can be read again.

const FLAT = `
attribute vec2 place; attribute vec2 light; attribute vec3 edge; varying vec4 c; varying vec3 e;
void main() {
  vec3 wheel = clamp(abs(mod(light.x + vec3(0., 4., 2.), 6.) - 3.) - 1., 0., 1.);
  c = vec4(.3 + .7 * wheel, light.y); e = edge; gl_Position = vec4(place, 0., 1.);
}`
/** A line with a white heart in the light around it, which reaches as far as its ribbon. A ribbon without a line is soft
 *  light, brighter towards its edges. */
const COLORED = `
precision mediump float; varying vec4 c; varying vec3 e; uniform vec4 how;
void main() {
  float soft = how.x; float heart = how.y; float halo = how.z;
  float off = abs(e.x) * e.y;
  float fades = 1. - abs(e.x);
  float line = (e.z > 0. ? clamp((e.z - off) / soft + .5, 0., 1.) : .15 + .85 * e.x * e.x) * c.a;
  vec3 color = mix(c.rgb, vec3(1.), heart * clamp(1. - off / max(e.z, .1), 0., 1.));
  gl_FragColor = vec4(color * line + c.rgb * halo * fades * fades * c.a, line);
}`
const FULL = `
attribute vec2 place; varying vec2 uv;
void main() { uv = place * .5 + .5; gl_Position = vec4(place, 0., 1.); }`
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

/** Throws when the browser has no WebGL, or its driver refuses the programs. */
export function makeGpu(canvas: HTMLCanvasElement) {
  const wish: WebGLContextAttributes = {
    alpha: false,
    antialias: false,
    depth: false,
    stencil: false,
    premultipliedAlpha: false,
    preserveDrawingBuffer: false, // keeping it costs phones a copy of the screen in every frame
    powerPreference: 'high-performance',
  }
  const gl = (canvas.getContext('webgl', wish) ??
    canvas.getContext('experimental-webgl', wish)) as WebGLRenderingContext | null
  if (!gl || gl.isContextLost()) throw new Error('no WebGL')

  const wave = program(gl, FLAT, COLORED)
  const copy = program(gl, FULL, COPY)
  const show = program(gl, FULL, SHOW)
  const blur = program(gl, FULL, BLUR)
  const full = gl.createBuffer()
  gl.bindBuffer(gl.ARRAY_BUFFER, full)
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 1, -1, -1, 1, 1, 1]), gl.STATIC_DRAW)
  const lines = gl.createBuffer()
  gl.enableVertexAttribArray(0)
  /** The corners of the whole surface are what is drawn. */
  let whole = false

  const use = ({ made, how }: Program, x: number, y: number, z = 0) => {
    gl.useProgram(made)
    gl.uniform4f(how, x, y, z, 0)
  }
  const fill = (by: Program, { texture }: Target, x: number, y: number, z = 0) => {
    use(by, x, y, z)
    if (!whole) {
      gl.disableVertexAttribArray(1)
      gl.disableVertexAttribArray(2)
      gl.bindBuffer(gl.ARRAY_BUFFER, full)
      gl.vertexAttribPointer(0, 2, gl.FLOAT, false, 0, 0)
      whole = true
    }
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
    onto(target: Target | null, width: number, height: number) {
      gl.bindFramebuffer(gl.FRAMEBUFFER, target?.buffer ?? null)
      gl.viewport(0, 0, width, height)
    },
    clear() {
      gl.clearColor(0, 0, 0, 1)
      gl.clear(gl.COLOR_BUFFER_BIT)
    },
    copy: (from: Target, factor: number) => fill(copy, from, factor, Math.random()),
    show: (from: Target, factor: number) => fill(show, from, factor, Math.random()),
    blur: (from: Target, x: number, y: number, factor = 1) => fill(blur, from, x, y, factor),
    /** `soft` is the width over which a line ends, in pixels; `heart` how much of its colour its middle loses; `halo` how
     *  bright the light around it is. */
    draw({ corners, end }: Ribbons, soft: number, heart = 0, halo = 0) {
      if (!end) return
      use(wave, soft, heart, halo)
      gl.bindBuffer(gl.ARRAY_BUFFER, lines)
      gl.bufferData(gl.ARRAY_BUFFER, corners.subarray(0, end), gl.DYNAMIC_DRAW)
      gl.enableVertexAttribArray(1)
      gl.enableVertexAttribArray(2)
      gl.vertexAttribPointer(0, 2, gl.FLOAT, false, CORNER * 4, 0)
      gl.vertexAttribPointer(1, 2, gl.FLOAT, false, CORNER * 4, 8)
      gl.vertexAttribPointer(2, 3, gl.FLOAT, false, CORNER * 4, 16)
      gl.drawArrays(gl.TRIANGLE_STRIP, 0, end / CORNER)
      whole = false
    },
    /** How what is drawn joins what is there. */
    blend(source: number | null, rest: number = gl.ONE) {
      if (source === null) return gl.disable(gl.BLEND)
      gl.enable(gl.BLEND)
      gl.blendFunc(source, rest)
    },
  }
}

interface Program {
  made: WebGLProgram
  /** Four numbers that tell it how to draw. */
  how: WebGLUniformLocation | null
}
function program(gl: WebGLRenderingContext, vertex: string, fragment: string): Program {
  const made = gl.createProgram()
  for (const [kind, text] of [
    [gl.VERTEX_SHADER, vertex],
    [gl.FRAGMENT_SHADER, fragment],
  ] as const) {
    const shader = gl.createShader(kind)
    if (!shader) throw new Error('no shader')
    gl.shaderSource(shader, text)
    gl.compileShader(shader)
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS))
      throw new Error(gl.getShaderInfoLog(shader) || 'shader')
    gl.attachShader(made, shader)
  }
  gl.bindAttribLocation(made, 0, 'place')
  gl.bindAttribLocation(made, 1, 'light')
  gl.bindAttribLocation(made, 2, 'edge')
  gl.linkProgram(made)
  if (!gl.getProgramParameter(made, gl.LINK_STATUS)) throw new Error(gl.getProgramInfoLog(made) || 'link')
  return { made, how: gl.getUniformLocation(made, 'how') }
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
  const [width, height] = [Math.round(W * DPR), Math.round(H * DPR)]
  if (gpu.targets.length && canvas.width === width && canvas.height === height) return
  Object.assign(canvas, { width, height })
  canvas.style.width = `${W}px`
  canvas.style.height = `${H}px`
  for (const { texture, buffer } of gpu.targets) {
    gl.deleteFramebuffer(buffer)
    gl.deleteTexture(texture)
  }
  gpu.width = Math.max(1, width >> 2)
  gpu.height = Math.max(1, height >> 2)
  gpu.targets = Array.from({ length: 4 }, () => target(gl, gpu.width, gpu.height))
}
