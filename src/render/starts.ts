import { startGlWave } from './gl_wave/gl_wave'
import { startLoop } from './loop'
import { startStars } from './stars'

export const renderStarts = {
  startStars,
  startGlWave,
  startLoop,
}
