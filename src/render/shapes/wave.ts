import { features } from '../../audio/features'
import { _specCfg } from '../../spectrum/config'
import { _pfN, ctx, dt, H, W } from '../frame'
import { hueBase, hueSpan } from '../palette'

// What the shapes share. A shape is drawn up to three times in a frame (glow, sharp, preview), each time on another
// surface and perhaps in another size, but it moves once.

/** What a shape starts from. One record, filled anew before each draw. */
export interface Wave {
  /** Its centre, its left and right end, and the surface's shorter side, in layout pixels. */
  cx: number
  cy: number
  left: number
  right: number
  size: number
  /** The palette, in degrees. */
  hue: number
  span: number
  /** How loud the parts of the sound are, and how far the silence gate is open. */
  bass: number
  mid: number
  treble: number
  gate: number
  /** Seconds of the page's clock. */
  sec: number
}
const wave = {} as Wave

/** A shadow's blur counts the surface's own pixels, whatever its scale: shapes multiply theirs by this. Below 1, the
 *  shape is drawn for its glow. */
export let _shapeScale = 1
export function drawForGlow(scale: number, draw: () => void) {
  _shapeScale = scale
  try {
    draw()
  } finally {
    _shapeScale = 1
  }
}

/** Lines and sparks of a pixel or two would be lost on the glow's large ones: there they are thicker. */
export const thin = (width: number) => (_shapeScale < 1 ? 2.5 * width : width)

export function currentWave() {
  wave.cx = W / 2
  wave.cy = H * _specCfg.centerY
  wave.left = W * _specCfg.marginX
  wave.right = W - wave.left
  wave.size = Math.min(W, H)
  wave.hue = hueBase()
  wave.span = hueSpan()
  wave.bass = features.bass
  wave.mid = features.mid
  wave.treble = features.treble
  wave.gate = features.gate
  wave.sec = performance.now() / 1000
  return wave
}

/** Makes a function that takes its step on the first call of each frame only. */
export function oncePerFrame(step: (dt: number) => void) {
  let frame = -1
  return () => {
    if (frame === _pfN) return
    frame = _pfN
    step(dt)
  }
}

/** The band at a share of the spectrum, 0 to 1. */
export const bandAt = (share: number) => features.spec[Math.floor(share * features.spec.length)] ?? 0

/** The loudest band of bar `i`, when the spectrum is spread over `n` bars. */
export function _wvBin(i: number, n: number) {
  const { spec } = features
  const from = Math.floor((i / n) * spec.length)
  const to = Math.max(from + 1, Math.floor(((i + 1) / n) * spec.length))
  let max = 0
  for (let band = from; band < to; band++) max = Math.max(max, spec[band] ?? 0)
  return max
}

/** Where the low bands end. It stays below the middle ones, whatever is set. */
export const lowCut = () => Math.min(_specCfg.cutLow, _specCfg.cutMid - 0.05)

/** The height that is set for the range in which bar `i` of `n` lies. */
export function _wvAmp(i: number, n: number) {
  if (i / n < lowCut()) return _specCfg.ampLow
  return i / n < _specCfg.cutMid ? _specCfg.ampMid : _specCfg.ampHigh
}
/** The same for shapes with a length of their own, which a low bar reaches with the settings as delivered. */
export const reach = (i: number, n: number) => _wvAmp(i, n) / 0.34

let peaks = new Float32Array(0)
let values: ArrayLike<number> = peaks
const dropPeaks = oncePerFrame((sec) => {
  for (let i = 0; i < peaks.length; i++)
    peaks[i] = Math.max(values[i] ?? 0, (peaks[i] as number) - 0.55 * sec)
})

/** Caps that rise with their bars and fall slowly. */
export function _wvPeaks(of: ArrayLike<number>): ArrayLike<number> {
  if (peaks.length !== of.length) peaks = new Float32Array(of.length)
  values = of
  dropPeaks()
  return peaks
}

/** Begins a path: a rectangle with round corners, at most as round as it is high or wide. */
export function _wvCapsule(x: number, y: number, w: number, h: number, r: number) {
  const round = Math.min(r, w / 2, h / 2)
  ctx.beginPath()
  ctx.moveTo(x + round, y)
  ctx.arcTo(x + w, y, x + w, y + h, round)
  ctx.arcTo(x + w, y + h, x, y + h, round)
  ctx.arcTo(x, y + h, x, y, round)
  ctx.arcTo(x, y, x + w, y, round)
  ctx.closePath()
}

export function line(x0: number, y0: number, x1: number, y1: number) {
  ctx.beginPath()
  ctx.moveTo(x0, y0)
  ctx.lineTo(x1, y1)
  ctx.stroke()
}
/** Browsers round angles to single precision: one that has grown for days would jump. */
export const lessTurns = (angle: number) => angle % TURN
export function strokeArc(x: number, y: number, r: number, from = 0, to = TURN) {
  const start = lessTurns(from)
  ctx.beginPath()
  ctx.arc(x, y, r, start, start + to - from)
  ctx.stroke()
}
export function disc(x: number, y: number, r: number) {
  ctx.beginPath()
  ctx.arc(x, y, r, 0, TURN)
  ctx.fill()
}
export const TURN = 2 * Math.PI

type Stop = readonly [at: number, color: string]
/** Light that fades outward: a disc filled from the centre. It is a glow already and takes no part in that pass. */
export function glowDisc(x: number, y: number, r: number, stops: readonly Stop[], from = 0) {
  if (_shapeScale < 1) return
  const light = ctx.createRadialGradient(x, y, from, x, y, r)
  for (const [at, color] of stops) light.addColorStop(at, color)
  light.addColorStop(1, 'rgba(0,0,0,0)')
  ctx.fillStyle = light
  disc(x, y, r)
}
