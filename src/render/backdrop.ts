import { trialStep } from '../core/trial'
import { _skinImg, _skinOp } from '../skins/background'
import { ctx, H, W } from './frame'

/** The user's own picture, behind the stars. It covers the surface. */
export function drawBackdrop() {
  if (!_skinImg || !_skinOp) return
  const from = performance.now()
  const { naturalWidth, naturalHeight } = _skinImg
  const scale = Math.max(W / naturalWidth, H / naturalHeight)
  const [w, h] = [naturalWidth * scale, naturalHeight * scale]
  ctx.globalAlpha = _skinOp
  ctx.drawImage(_skinImg, (W - w) / 2, (H - h) / 2, w, h)
  ctx.globalAlpha = 1
  trialStep('skin', performance.now() - from)
}
