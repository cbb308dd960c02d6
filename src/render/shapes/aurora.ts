import { _LITE_GFX } from '../../core/platform/platform'
import { hsla, lerp } from '../../core/text'
import { ctx, drawOn, H, W } from '../frame'
import { _wvBin, disc, glowDisc, TURN, type Wave } from './wave'

const RIBBONS = _LITE_GFX ? 3 : 5
const STRANDS = _LITE_GFX ? 3 : 5
const DUST = _LITE_GFX ? 16 : 34
const SLICES = 24
const lifts = new Float32Array(SLICES)
/** How far the spectrum lifts a place, 0 to 1 from the left: evenly from one slice to the next. */
function liftAt(share: number) {
  const at = Math.min(SLICES - 1, SLICES * share)
  const lift = lifts[Math.floor(at)] as number
  return lerp(lift, lifts[Math.floor(at) + 1] ?? lift, at % 1)
}

/** Pixels of the curtains' surface for a layout pixel: so few that the edges of their strands melt. */
const SOFT = 1 / 4
let soft: CanvasRenderingContext2D | null = null
function melted(paint: () => void) {
  soft ??= document.createElement('canvas').getContext('2d')
  if (!soft) return
  const { canvas } = soft
  const [w, h] = [Math.ceil(W * SOFT), Math.ceil(H * SOFT)]
  // It never shrinks: the preview above an open sheet takes a part of it.
  if (canvas.width < w) canvas.width = w
  if (canvas.height < h) canvas.height = h
  drawOn(soft, paint, W, H, SOFT)
  ctx.imageSmoothingQuality = 'high'
  ctx.drawImage(canvas, 0, 0, w, h, 0, 0, w / SOFT, h / SOFT)
}

/** Curtains of light that the bands lift, an orb that breathes, and dust that glitters with the treble. */
export function drawAurora(wave: Wave) {
  const { hue: base, bass, treble, gate, sec } = wave
  ctx.save()
  ctx.globalCompositeOperation = 'lighter'
  melted(() => drawCurtains(wave))

  glowDisc(W / 2, 0.52 * H, H * (0.09 + 0.24 * bass), [
    [0, hsla(base, 100, 84, 0.32 + 0.3 * gate)],
    [0.55, hsla(base + 30, 100, 64, 0.14)],
  ])

  for (let i = 0; i < DUST; i++) {
    const x = (0.5 + 0.5 * Math.sin(127.1 * i) + 0.025 * Math.sin(0.06 * sec + i) + 1) % 1
    const y = (0.5 + 0.5 * Math.cos(311.7 * i) + 0.02 * Math.cos(0.045 * sec + 1.3 * i) + 1) % 1
    const twinkle = Math.max(0, Math.sin(sec * (0.7 + 0.23 * (i % 5)) + i))
    ctx.fillStyle = hsla(base + ((17 * i) % 300), 100, 88, 0.06 + 0.42 * twinkle * (0.35 + treble))
    disc(x * W, y * H, 1.1 + 2.4 * treble)
  }
  ctx.restore()
}

function drawCurtains({ hue: base, bass, gate, sec }: Wave) {
  ctx.clearRect(0, 0, W, H)
  ctx.globalCompositeOperation = 'lighter'
  ctx.lineCap = 'round'
  const step = Math.max(14, W / 54)
  for (let i = 0; i < SLICES; i++) lifts[i] = gate * _wvBin(i, SLICES)

  for (let k = 0; k < RIBBONS; k++) {
    const hue = base + 38 * k
    const high = H * (0.045 + 0.1 * bass) * (0.72 + 0.55 * gate)
    const light = ctx.createLinearGradient(0, 0.08 * H, 0, 0.96 * H)
    light.addColorStop(0, hsla(hue, 95, 72, 0))
    light.addColorStop(0.42, hsla(hue, 96, 64, 0.26 + 0.2 * gate))
    light.addColorStop(1, hsla(hue + 40, 96, 56, 0))
    ctx.strokeStyle = light

    const phase = sec * (0.32 + 0.07 * k) + 1.73 * k
    const curtain = (u: number) =>
      H * (0.28 + 0.11 * k) +
      high * (Math.sin(TURN * u * (1.05 + 0.22 * k) + phase) + 0.55 * Math.sin(TURN * u * 0.43 - 0.6 * phase))
    const along = (y: (u: number) => number) => {
      let last = y(0)
      ctx.beginPath()
      ctx.moveTo(0, last)
      for (let x = 0; x <= W + step; x += step) {
        const next = y((x + step) / W)
        ctx.quadraticCurveTo(x, last, x + step / 2, (last + next) / 2)
        last = next
      }
      ctx.stroke()
    }

    for (let j = 0; j < STRANDS; j++) {
      const off = j - (STRANDS - 1) / 2
      const weight = 1 - Math.abs(off) / STRANDS
      ctx.globalAlpha = 0.55 + 0.45 * weight
      ctx.lineWidth = H * (0.0055 + 0.0035 * j)
      along((u) => {
        return curtain(u) + off * 0.013 * H + (liftAt(u) - 0.35) * 0.05 * H * weight
      })
    }
    ctx.globalAlpha = 0.2
    for (const soft of [1, 1.7, 2.6]) {
      ctx.lineWidth = H * (0.024 + 0.01 * (k % 3)) * soft
      along(curtain)
    }
    ctx.globalAlpha = 1
  }
}
