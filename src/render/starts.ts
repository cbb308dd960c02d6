/*
 * Gathers the start functions of four drawing modules; none is called here.
 */
import { startGlWave } from './gl_wave/gl_wave'
import { startLoop } from './loop'
import { startMilk } from './milk/milk'
import { startStars } from './stars'

export const renderStarts = {
  startStars,
  startLoop,
  startGlWave,
  startMilk,
}
