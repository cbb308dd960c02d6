import { startCovers } from './covers'
import { startDurations } from './durations'

export const storageStarts = {
  startDurations,
  startCovers,
}
