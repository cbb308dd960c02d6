import { event } from '../../core/events'
import { store, storedFlag, storeFlag } from '../../core/store'

const KEY = 'zv_auto_resume'
const ONCE = 'zv_resume_once'

/** A song that played when the page was left plays on at the next start; otherwise only its place comes back. */
export let _autoResumeOn = false
/** It is another now: whoever shows it paints it. */
export const _reflectAutoResume = event('_reflectAutoResume')

/** An update has cut off a song: this start plays on, whatever the user chose for others. */
let cutOff = false
export const resumesNow = () => _autoResumeOn || cutOff
export const resumeAfterUpdate = () => storeFlag(ONCE, true)

export function startAutoResume() {
  _autoResumeOn = storedFlag(KEY)
  cutOff = storedFlag(ONCE)
  if (cutOff) store(ONCE, null)
}
export function setAutoResumeOn(on: boolean) {
  _autoResumeOn = on
  storeFlag(KEY, on)
  _reflectAutoResume()
}
