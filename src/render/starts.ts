import { startLoop } from './loop'
import { startStars } from './stars'

export const renderStarts = {
  startStars,
  startLoop,
}
