import { isPackaged } from '../../platform/record'
import { CLOUD_API_BASE, DIRECT_BASE, SITE_API_BASE, SITE_HOST, STATIC_PAGES_DOMAIN } from '../../settings'
import { _CAR_MODE, inAppShell, inDesktopShell } from '../platform/platform'
import { store, stored } from '../store'

const KEY = 'zv_api'

/** Base of the account and API service. Settled when the page starts, then constant. */
export let API_BASE = ''
/** Served over HTTPS by the static-pages host: no server of its own stands behind the page. */
export let CLOUD_MODE = false
/** Served from this machine or a plain address in the house. */
export let _isLanHost = false

/** The address that the user (or a link) has chosen instead of the page's own, "" for none: now, and as it stood
 *  before this page was opened. A login is valid only under the one it was made with. */
export const chosenApi = { now: '', before: '' }

/** A server that a link names, and that this page would not ask by itself: anybody can write such a link, and the next
 *  login goes there. Neither used nor stored until the user agrees; "" for none. */
export let askedApi = ''
/** The host of the chosen server, when it is neither the page's own nor set by a shell; else "". */
export let foreignApi = ''

/** Where updates come from, also for a page without a server of its own. */
export const _apiBaseSafe = () => API_BASE || DIRECT_BASE

/** The server that this page asks unless told otherwise. */
let ownApi = ''

/** Not the page's own server, nor one that a shell has set. */
export const isForeign = (base: string) => {
  const inShell = isPackaged(navigator, location.protocol) || inAppShell || inDesktopShell
  return !inShell && ![location.origin, originOf(ownApi)].includes(originOf(base))
}

export function startApiBase() {
  const { protocol, hostname, origin, search } = location
  CLOUD_MODE = protocol === 'https:' && hostname.endsWith(STATIC_PAGES_DOMAIN)
  _isLanHost = hostname === 'localhost' || /^\d{1,3}(\.\d{1,3}){3}$/.test(hostname)

  const site = hostname === SITE_HOST ? SITE_API_BASE : ''
  const packaged = isPackaged(navigator, protocol)
  ownApi = site || (packaged ? DIRECT_BASE : CLOUD_MODE ? CLOUD_API_BASE : origin)

  const kept = (value: string | null) =>
    hostname !== SITE_HOST && value && /^https?:\/\//i.test(value) ? value : ''
  const linked = new URLSearchParams(search).get('api') ?? ''
  const isNew = linked !== stored(KEY) && isForeign(linked)
  const asked = isNew ? '' : linked
  askedApi = isNew && originOf(linked) ? linked : ''
  chosenApi.before = _CAR_MODE ? '' : kept(stored(KEY))
  chosenApi.now = _CAR_MODE ? '' : asked || chosenApi.before
  if (asked) store(KEY, asked)
  foreignApi = chosenApi.now && isForeign(chosenApi.now) ? hostOf(chosenApi.now) : ''

  API_BASE = _CAR_MODE ? DIRECT_BASE : chosenApi.now || ownApi
}

/** The address that a request to this base goes to. */
function addressOf(base: string) {
  try {
    return new URL(`${base}/api/`, location.href)
  } catch {
    return null
  }
}
const originOf = (base: string) => addressOf(base)?.origin ?? ''
export const hostOf = (base: string) => addressOf(base)?.host ?? ''

/** Takes another server from now on, "" for the page's own, and starts the page anew. */
export function chooseApi(base: string) {
  store(KEY, base || null)
  setLink('api', base)
  location.reload()
}

/** Gives an option of the page's own link a value, or takes it out. */
export function setLink(option: string, value = '') {
  const url = new URL(location.href)
  if (value) url.searchParams.set(option, value)
  else url.searchParams.delete(option)
  history.replaceState(history.state, '', url)
}
