import { onPlayer, playerAudio } from '../audio/element'
import { event } from '../core/events'
import { store, stored } from '../core/store'
import { elementReplaced } from '../songs/events'

const KEY = 'zv_rate'
const RATES: readonly number[] = [0.5, 0.75, 1, 1.25, 1.5, 2]

/** How fast the songs play, at the same pitch. */
export let playRate = 1
export const rateChanged = event('rateChanged')

/** False for a speed that is not one of the steps. */
export function setPlayRate(rate: number): boolean {
  if (!RATES.includes(rate)) return false
  playRate = rate
  store(KEY, String(rate))
  apply()
  rateChanged()
  return true
}

/** The next faster step; after the fastest comes the slowest. */
export const nextRate = () => setPlayRate(RATES[(RATES.indexOf(playRate) + 1) % RATES.length] ?? 1)

const __zvRate = {
  steps: [...RATES],
  get: () => playRate,
  set: (rate: unknown) => setPlayRate(Number(rate)),
}

declare global {
  interface Window {
    __zvRate: typeof __zvRate
  }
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
  window.__zvRate = __zvRate
}
