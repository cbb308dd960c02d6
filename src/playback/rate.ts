import { onPlayer, playerAudio } from '../audio/element'
import { store, stored } from '../core/store'
import { elementReplaced } from '../songs/events'

const KEY = 'zv_rate'
export const RATES = [0.5, 0.75, 1, 1.25, 1.5, 2] as const

/** How fast the songs play, at the same pitch. */
export let playRate = 1

/** False for a speed that is not one of the steps. */
export function setPlayRate(rate: number): boolean {
  if (!RATES.some((step) => step === rate)) return false
  playRate = rate
  store(KEY, String(rate))
  apply()
  return true
}

const apply = () => {
  playerAudio.playbackRate = playRate
}

export function startRate() {
  const rate = Number(stored(KEY))
  playRate = RATES.find((step) => step === rate) ?? 1
  apply()
  // Every new source starts at its own speed.
  onPlayer('loadedmetadata', apply)
  elementReplaced.on(apply)
}
