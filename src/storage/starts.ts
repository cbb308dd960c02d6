import { startDurations } from './durations'

export const storageStarts = {
  startDurations,
}
