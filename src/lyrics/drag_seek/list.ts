import { H, W } from '../../core/layout/layout'
import { clamp } from '../../core/text'
import { cachedSprite, checkInk, getLyricSprite, type LyricSprite, ROW_PITCH, spriteKey } from '../glyphs'
import { heardOf, lyrics } from '../lyric_state'

/** Middle of the lyric, in heights of the picture; from one line to the next. */
export const MIDDLE = 0.46
export const seekUnit = () => Math.max(H / 1080, 0.6)
export const pitch = () => 58 * seekUnit()

/** Milliseconds that a frame may spend on new images: the other lines follow in the next ones. */
const PATIENCE_MS = 6

/** What one hears: with its translation a line would be too small to read. */
const wordsAt = (i: number) => heardOf(lyrics.sung[i]) || '· · ·'

/** All lines over the dimmed picture, the chosen one in the band. */
export function drawList(
  ctx: CanvasRenderingContext2D,
  { from, at, scrollY }: { from: number; at: number; scrollY: number },
) {
  checkInk()
  const rowH = pitch()
  const middle = MIDDLE * H
  const bandH = 1.18 * rowH
  ctx.save()
  Object.assign(ctx, { globalCompositeOperation: 'source-over', globalAlpha: 1, shadowBlur: 0 })
  Object.assign(ctx, { imageSmoothingEnabled: true, imageSmoothingQuality: 'high' })
  ctx.fillStyle = 'rgba(3,5,12,0.58)'
  ctx.fillRect(0, 0, W, H)
  ctx.fillStyle = 'rgba(167,139,250,0.10)'
  ctx.fillRect(0, middle - bandH / 2, W, bandH)
  ctx.fillStyle = 'rgba(167,139,250,0.40)'
  ctx.fillRect(0.1 * W, middle - bandH / 2, 0.8 * W, 1.5)
  ctx.fillRect(0.1 * W, middle + bandH / 2 - 1.5, 0.8 * W, 1.5)

  const began = performance.now()
  const yOf = (i: number) => middle + (i - from) * rowH + scrollY
  const draw = (i: number) => {
    const text = wordsAt(i)
    const chosen = i === at
    const known = cachedSprite(spriteKey(text, chosen)) ?? cachedSprite(spriteKey(text, !chosen))
    const isDue = performance.now() - began < PATIENCE_MS
    const spr = isDue ? getLyricSprite(text, chosen) : known
    if (spr) drawLine(ctx, spr, yOf(i), chosen)
  }
  // The nearest first.
  draw(at)
  for (let k = 1; yOf(at - k) > 0 || yOf(at + k) < H; k++) {
    if (at - k < 0 && at + k >= lyrics.sung.length) break
    if (at - k >= 0) draw(at - k)
    if (at + k < lyrics.sung.length) draw(at + k)
  }
  ctx.restore()
}

function drawLine(ctx: CanvasRenderingContext2D, spr: LyricSprite, y: number, chosen: boolean) {
  const rowH = pitch()
  const far = Math.abs(y - MIDDLE * H) / rowH
  const high = 1080 * seekUnit()
  const size = high * (chosen ? 0.042 : Math.max(0.02, 0.028 - 0.0012 * far))
  const room = (rowH * (chosen ? 1 : 0.95)) / (spr.lines * ROW_PITCH)
  const scale = Math.min(Math.min(size, room) / spr.glyph, (0.9 * W) / spr.w)
  // Hint and counter stand above and below.
  const inSight = clamp((y / H - 0.17) / 0.11, 0, 1) * clamp((0.81 - y / H) / 0.09, 0, 1)
  if (!inSight) return
  ctx.globalAlpha = (chosen ? 1 : Math.max(0.12, 1 - far / 7)) * inSight
  const [w, h] = [spr.w * scale, spr.h * scale]
  ctx.drawImage(spr.cv, (W - w) / 2, y - h / 2, w, h)
}
