import { event } from '../core/events'
import { storedFlag, storeFlag } from '../core/store'

const KEY = 'zv_vocal_enh'

/** Recordings for recognition are filtered so that the voice stands out. */
export let vocalEnhance = true
/** It is another now: whoever shows it paints it. */
export const _reflectVocalEnh = event('_reflectVocalEnh')

export function startVocalEnhance() {
  vocalEnhance = storedFlag(KEY, true)
}
export function setVocalEnhance(on: boolean) {
  vocalEnhance = on
  storeFlag(KEY, on)
  _reflectVocalEnh()
}
