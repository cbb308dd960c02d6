import { event } from '../core/events'
import { storedFlag, storeFlag } from '../core/store'

const KEY = 'zv_auto_resume'

/** A song that played when the page was left plays on at the next start; otherwise only its place comes back. */
export let _autoResumeOn = false
/** It is another now: whoever shows it paints it. */
export const _reflectAutoResume = event('_reflectAutoResume')

export function startAutoResume() {
  _autoResumeOn = storedFlag(KEY)
}
export function setAutoResumeOn(on: boolean) {
  _autoResumeOn = on
  storeFlag(KEY, on)
  _reflectAutoResume()
}
