import { storedFlag, storeFlag } from './store'

const KEY = 'zv_dbg_spec'

/** The user has switched on what helps to find a fault on a phone: breadcrumbs and figures on the screen. */
export let _dbgSpecOn = false

export function startDebug() {
  _dbgSpecOn = storedFlag(KEY)
}

export function setDebug(on: boolean) {
  _dbgSpecOn = on
  storeFlag(KEY, on)
}
