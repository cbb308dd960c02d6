import { startCovers } from './covers'
import { startFolder } from './folder'
import { startDurations } from './durations'

export const storageStarts = {
  startDurations,
  startCovers,
  startFolder,
}
