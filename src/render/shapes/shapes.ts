import { _spectrumOn } from '../../audio/spectrum_mode'
import { isWaveStyle, type WaveStyle } from '../../skins/spectrum_forms'
import { _specCfg } from '../../spectrum/config'
import { _fxDrawFrame } from '../gl_wave/gl_wave'
import { drawCustom } from '../scene'
import { drawAurora } from './aurora'
import { drawBars } from './bars'
import { drawCoverParticles } from './cover_particles'
import { drawLiquid } from './liquid'
import { drawMirror } from './mirror'
import { drawNeonRing } from './neon_ring'
import { drawOil } from './oil'
import { drawParticles } from './particles'
import { drawRing } from './ring'
import { drawScope } from './scope'
import { drawSphere } from './sphere'
import { draw3dTower } from './tower'
import { drawTunnel } from './tunnel'
import { currentWave, type Wave } from './wave'

const SHAPES: Record<WaveStyle, (wave: Wave) => void> = {
  mirror: drawMirror,
  bars: drawBars,
  ring: drawRing,
  'neon-ring': drawNeonRing,
  '3d-bars': draw3dTower,
  tunnel: drawTunnel,
  sphere: drawSphere,
  particles: drawParticles,
  scope: drawScope,
  liquid: drawLiquid,
  aurora: drawAurora,
  oil: drawOil,
  'cover-particles': drawCoverParticles,
}

/** The only way to a shape: draws the chosen one on the current surface, in that surface's size. */
export function drawShape() {
  if (_fxDrawFrame()) return
  if (!_spectrumOn) return
  if (_specCfg.shape === 'custom' && drawCustom()) return
  const draw = isWaveStyle(_specCfg.shape) ? SHAPES[_specCfg.shape] : drawMirror
  draw(currentWave())
}
