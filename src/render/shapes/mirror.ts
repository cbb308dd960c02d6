import { features } from '../../audio/features'
import { _LITE_GFX } from '../../core/platform/platform'
import { hsla } from '../../core/text'
import { _specCfg } from '../../spectrum/config'
import { _pfN, ctx, H, t, W } from '../frame'
import { _shapeScale, lowCut, type Wave } from './wave'

// Three waves, for the low, middle and high bands, each mirrored at the centre line. The WebGL layer draws the same
// picture from the same bands; this is what stands in for it.

interface Band {
  /** Its part of the spectrum: the first index, and the one after the last. */
  from: number
  to: number
  /** Pixels to which a full value rises, and the line's width. */
  amp: number
  width: number
  /** How bright it is, 0 to 1: when all sink to the centre line, they would else flash up white. */
  light: number
  /** Colours: degrees from the palette's first, and how far they go to the other end. */
  hue: number
  span: number
  /** Its lines in the last frame whose glow was drawn and in the one before, and the last one's number. */
  kept: Float32Array
  before: Float32Array
  drawn: number
  /** Its colours, and the hue and the right end for which they were made. */
  colors: CanvasGradient | null
  shown: number
  right: number
}
/** Points of a line from end to end. The glow takes every other one. */
export const POINTS = _LITE_GFX ? 65 : 129
/** The lowest bands hear the same sound: a wave of all of them would begin with a long straight line. */
const ALIKE = 2
const band = (hue: number, span: number): Band => {
  const [kept, before] = [new Float32Array(POINTS), new Float32Array(POINTS)]
  const colors = null
  return {
    from: 0,
    to: 0,
    amp: 0,
    width: 0,
    light: 0,
    hue,
    span,
    kept,
    before,
    drawn: 0,
    colors,
    shown: 0,
    right: 0,
  }
}
const BANDS = [band(0, 60), band(90, 90), band(200, 130)] as const

/** The three bands as the settings and the sound have them now; the high one comes last and lies on top. */
export function mirrorBands() {
  const { ampLow, ampMid, ampHigh, cutMid, lineWidth } = _specCfg
  const n = features.spec.length
  const [low, mid, high] = BANDS
  const tall = H * features.gate
  low.to = mid.from = Math.floor(n * lowCut())
  low.from = Math.min(ALIKE, Math.max(0, low.to - 2))
  mid.to = high.from = Math.floor(n * cutMid)
  high.to = n
  low.amp = tall * ampLow
  mid.amp = tall * ampMid
  high.amp = tall * ampHigh
  // On a large screen they would be threads.
  high.width = lineWidth * Math.max(1, Math.min(W, H) / 720)
  low.width = high.width * 1.7
  mid.width = high.width * 1.3
  return BANDS
}

/** A band that would not rise by half a pixel is not drawn, nor one that is a single value. */
export function rises(band: Band) {
  const { from, to, amp, width } = band
  if (to - from < 2) return false
  let highest = 0
  for (let i = from; i < to; i++) highest = Math.max(highest, (features.spec[i] as number) * amp)
  band.light = Math.min(1, highest / (6 * width))
  return highest >= 0.5
}
const line = new Float32Array(POINTS)
/** How far each point of the band's line rises, in pixels. It leads through the band's values, bends softly and never
 *  swings beyond them. */
export function bandLine({ from, to, amp }: Band) {
  const { spec } = features
  const slopeAt = (k: number) => {
    if (k === from || k === to - 1) return 0
    const before = (spec[k] as number) - (spec[k - 1] as number)
    const after = (spec[k + 1] as number) - (spec[k] as number)
    return before * after > 0 ? (2 * before * after) / (before + after) : 0
  }
  let k = -1
  let a = 0
  let b = 0
  let slopeA = 0
  let slopeB = 0
  for (let i = 0; i < POINTS; i++) {
    const at = from + (i / (POINTS - 1)) * (to - from - 1)
    const left = Math.min(to - 2, Math.floor(at))
    if (left !== k) {
      k = left
      a = spec[k] as number
      b = spec[k + 1] as number
      slopeA = slopeAt(k)
      slopeB = slopeAt(k + 1)
    }
    const u = at - k
    const rest = 1 - u
    line[i] =
      amp *
      (a * rest * rest * (1 + 2 * u) +
        b * u * u * (3 - 2 * u) +
        slopeA * u * rest * rest -
        slopeB * u * u * rest)
  }
  return line
}
/** Where that line lay in the frame before: asked once for each frame. The glow covers the way between them. Light would
 *  else stand wherever a single frame drew its line. */
export function lineBefore(band: Band, rise: Float32Array) {
  const { before, kept } = band
  before.set(_pfN === band.drawn + 1 ? kept : rise)
  kept.set(rise)
  band.drawn = _pfN
  return before
}
/** How bright the light around the lines is: 1 with loud music, and as delivered. */
export const mirrorGlow = () => (_specCfg.glow / 1.4) * (0.3 + 0.7 * features.gate)
/** So many times as wide as the line is what it adds to the glow. */
export const GLOW_WIDTH = 8

export function drawMirror(wave: Wave) {
  ctx.lineJoin = ctx.lineCap = 'round'
  for (const one of mirrorBands()) {
    if (!rises(one)) continue
    if (_shapeScale < 1) addGlow(one, wave)
    else strokeBand(one, wave)
  }
  ctx.globalAlpha = 1
}

/** Light close to the line: ever narrower strokes, each so many times as wide, and so faint that their edges don't show. */
const HALO = _LITE_GFX
  ? []
  : [
      { wide: 8, alpha: 0.06 },
      { wide: 5.5, alpha: 0.1 },
      { wide: 3.6, alpha: 0.16 },
      { wide: 2.2, alpha: 0.3 },
    ]

function strokeBand(band: Band, wave: Wave) {
  const { left, right, cy } = wave
  const rise = bandLine(band)
  const step = (right - left) / (POINTS - 1)
  ctx.beginPath()
  for (const side of [-1, 1])
    for (let i = 0; i < POINTS; i++) {
      const y = cy + side * (rise[i] as number)
      if (i) ctx.lineTo(left + i * step, y)
      else ctx.moveTo(left, y)
    }
  ctx.strokeStyle = rainbow(band, wave)
  const light = mirrorGlow() * band.light
  for (const { wide, alpha } of HALO) {
    ctx.globalAlpha = Math.min(1, alpha * light)
    ctx.lineWidth = wide * band.width
    ctx.stroke()
  }
  ctx.globalAlpha = band.light
  ctx.lineWidth = band.width
  ctx.stroke()
  ctx.globalAlpha = 0.5 * band.light
  ctx.lineWidth = band.width / 2
  ctx.strokeStyle = heart(wave)
  ctx.stroke()
}

const BODY = 0.07
/** Both lines of a band, and the way that they have moved. */
function addGlow(band: Band, wave: Wave) {
  const { left, right, cy } = wave
  const rise = bandLine(band)
  const before = lineBefore(band, rise)
  const light = mirrorGlow() * band.light
  const step = (right - left) / (POINTS - 1)
  const around = (GLOW_WIDTH * band.width) / 2
  let way = 0
  for (let i = 0; i < POINTS; i++) way += Math.abs((rise[i] as number) - (before[i] as number)) / POINTS
  ctx.beginPath()
  for (const side of [-1, 1]) {
    const edge = (i: number, far: typeof Math.min) =>
      cy + side * (far(rise[i] as number, before[i] as number) + (far === Math.max ? around : -around))
    ctx.moveTo(left, edge(0, Math.max))
    for (let i = 2; i < POINTS; i += 2) ctx.lineTo(left + i * step, edge(i, Math.max))
    for (let i = POINTS - 1; i >= 0; i -= 2) ctx.lineTo(left + i * step, edge(i, Math.min))
  }
  ctx.fillStyle = rainbow(band, wave)
  // Its light is spread over the way.
  ctx.globalAlpha = Math.min(1, (0.3 * light * around) / (around + way / 2))
  ctx.fill()

  // A faint light fills the wave.
  ctx.beginPath()
  for (let i = 0; i < POINTS; i += 2) ctx.lineTo(left + i * step, cy - (rise[i] as number))
  for (let i = POINTS - 1; i >= 0; i -= 2) ctx.lineTo(left + i * step, cy + (rise[i] as number))
  ctx.globalAlpha = Math.min(1, BODY * light)
  ctx.fill()
}

/** How strong a line is near its ends: it comes out of the dark and goes back into it. */
const ENDS = [
  { at: 0, alpha: 0 },
  { at: 0.06, alpha: 0.22 },
  { at: 0.14, alpha: 0.78 },
  { at: 0.2, alpha: 1 },
] as const
function alongLine({ left, right }: Wave, color: (at: number, alpha: number) => string) {
  const colors = ctx.createLinearGradient(left, 0, right, 0)
  for (const { at, alpha } of ENDS) {
    colors.addColorStop(at, color(at, alpha))
    colors.addColorStop(1 - at, color(1 - at, alpha))
  }
  return colors
}

/** The colours of a band in this frame, for the glow and for the line. */
function rainbow(band: Band, wave: Wave) {
  // Whole degrees are read faster.
  const hue = Math.round(wave.hue + band.hue + 30 * t)
  if (!band.colors || band.shown !== hue || band.right !== wave.right) {
    band.colors = alongLine(wave, (at, alpha) => hsla(Math.round(hue + at * band.span), 100, 65, alpha))
    band.shown = hue
    band.right = wave.right
  }
  return band.colors
}

let white: CanvasGradient | null = null
let whiteTo = 0
/** The heart of every line. */
function heart(wave: Wave) {
  if (!white || whiteTo !== wave.right) white = alongLine(wave, (_, alpha) => `rgba(255,255,255,${alpha})`)
  whiteTo = wave.right
  return white
}
