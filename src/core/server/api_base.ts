import { isPackaged } from '../../platform/record'
import { CLOUD_API_BASE, DIRECT_BASE, SITE_API_BASE, SITE_HOST, STATIC_PAGES_DOMAIN } from '../../settings'
import { _CAR_MODE } from '../platform/platform'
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

/** Where updates come from, also for a page without a server of its own. */
export const _apiBaseSafe = () => API_BASE || DIRECT_BASE

export function startApiBase() {
  const { protocol, hostname, origin, search } = location
  CLOUD_MODE = protocol === 'https:' && hostname.endsWith(STATIC_PAGES_DOMAIN)
  _isLanHost = hostname === 'localhost' || /^\d{1,3}(\.\d{1,3}){3}$/.test(hostname)

  const kept = (value: string | null) =>
    hostname !== SITE_HOST && value && /^https?:\/\//i.test(value) ? value : ''
  const asked = new URLSearchParams(search).get('api')
  chosenApi.before = _CAR_MODE ? '' : kept(stored(KEY))
  chosenApi.now = _CAR_MODE ? '' : asked || chosenApi.before
  if (asked) store(KEY, asked)

  const site = hostname === SITE_HOST ? SITE_API_BASE : ''
  const own = isPackaged(navigator, protocol) ? DIRECT_BASE : CLOUD_MODE ? CLOUD_API_BASE : origin
  API_BASE = _CAR_MODE ? DIRECT_BASE : chosenApi.now || site || own
}
