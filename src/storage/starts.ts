import { startCovers } from './covers'
import { startFolder } from './folder'
import { startDurations } from './durations'
import { startSongNames } from './song_names'

export const storageStarts = {
  startDurations,
  startCovers,
  startFolder,
  startSongNames,
}
