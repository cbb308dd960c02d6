import { startCovers } from './covers'
import { startFolder } from './folder'
import { startDurations } from './durations'
import { startRestore } from './restore'
import { startSongNames } from './song_names'

export const storageStarts = {
  startDurations,
  startCovers,
  startFolder,
  startRestore,
  startSongNames,
}
