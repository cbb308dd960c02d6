import { features } from '../../audio/features'
import { _LITE_GFX, _perfGlow } from '../../core/platform/platform'
import { hsl, hsla, lerp } from '../../core/text'
import { _specCfg } from '../../spectrum/config'
import { ctx, H, t } from '../frame'
import { _shapeScale, lowCut, type Wave } from './wave'

// Three waves, for the low, middle and high bands, each mirrored at the centre line. The WebGL layer draws the same
// picture from the same bands; this is what stands in for it.

export interface Band {
  /** Its part of the spectrum: the first index, and the one after the last. */
  from: number
  to: number
  /** Pixels to which a full value rises, and the line's width. */
  amp: number
  width: number
  /** Colours: degrees from the palette's first, and how far they go to the other end. */
  hue: number
  span: number
}
const band = (hue: number, span: number): Band => ({ from: 0, to: 0, amp: 0, width: 0, hue, span })
const BANDS = [band(0, 60), band(90, 90), band(200, 130)] as const

/** The three bands as the settings and the sound have them now; the high one comes last and lies on top. */
export function mirrorBands() {
  const { ampLow, ampMid, ampHigh, cutMid, lineWidth } = _specCfg
  const n = features.spec.length
  const [low, mid, high] = BANDS
  const tall = H * features.gate
  low.to = mid.from = Math.floor(n * lowCut())
  mid.to = high.from = Math.floor(n * cutMid)
  high.to = n
  low.amp = tall * ampLow
  mid.amp = tall * ampMid
  high.amp = tall * ampHigh
  low.width = lineWidth * 1.7
  mid.width = lineWidth * 1.3
  high.width = lineWidth
  return BANDS
}

/** A band that would not rise by half a pixel is not drawn, nor one that is a single value. */
export function rises({ from, to, amp }: Band) {
  if (to - from < 2) return false
  for (let i = from; i < to; i++) if ((features.spec[i] as number) * amp >= 0.5) return true
  return false
}
/** Points of a line from end to end, and how far each rises, in pixels: through the band's values in soft bends. */
export const POINTS = _LITE_GFX ? 64 : 128
const line = new Float32Array(POINTS)
export function bandLine({ from, to, amp }: Band) {
  const { spec } = features
  for (let i = 0; i < POINTS; i++) {
    const at = from + (i / (POINTS - 1)) * (to - from - 1)
    const k = Math.min(to - 2, Math.floor(at))
    const bend = 0.5 - 0.5 * Math.cos((at - k) * Math.PI)
    line[i] = amp * lerp(spec[k] as number, spec[k + 1] as number, bend)
  }
  return line
}
/** Radius of the light around the lines, in layout pixels. */
export const mirrorGlow = () => 16 * _perfGlow * _specCfg.glow * (0.3 + 0.7 * features.gate)

export function drawMirror(wave: Wave) {
  ctx.lineJoin = ctx.lineCap = 'round'
  for (const one of mirrorBands()) if (rises(one)) strokeBand(one, wave)
  ctx.shadowBlur = 0
}

function strokeBand(band: Band, { left, right, cy, hue: base }: Wave) {
  const rise = bandLine(band)
  ctx.lineWidth = band.width
  ctx.shadowBlur = mirrorGlow() * _shapeScale
  if (ctx.shadowBlur) ctx.shadowColor = hsl(base + band.hue + band.span / 2, 100, 60)
  // Whole degrees are read faster.
  ctx.strokeStyle = rainbowStroke(left, right, Math.round(base + band.hue + 30 * t), band.span)
  const step = (right - left) / (POINTS - 1)
  for (const side of [-1, 1]) {
    ctx.beginPath()
    for (let i = 0; i < POINTS; i++) ctx.lineTo(left + i * step, cy + side * (rise[i] as number))
    ctx.stroke()
  }
}

/** Colours along a line that comes out of the dark and goes back into it. */
function rainbowStroke(x0: number, x1: number, hue: number, span: number) {
  const colors = ctx.createLinearGradient(x0, 0, x1, 0)
  colors.addColorStop(0, hsla(hue, 100, 60, 0))
  colors.addColorStop(0.2, hsla(hue + 0.2 * span, 100, 65, 1))
  colors.addColorStop(0.8, hsla(hue + 0.8 * span, 100, 65, 1))
  colors.addColorStop(1, hsla(hue + span, 100, 60, 0))
  return colors
}
