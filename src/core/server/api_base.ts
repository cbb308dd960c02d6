import { isPackaged } from '../../platform/record'
import { CLOUD_API_BASE, DIRECT_BASE, SITE_API_BASE, SITE_HOST, STATIC_PAGES_DOMAIN } from '../../settings'
import { _CAR_MODE, inAppShell, inDesktopShell } from '../platform/platform'
import { store, stored } from '../store'
import { _onlineBaseClean } from './address'

const KEY = 'zv_api'

/** Base of the account and API service. Settled when the page starts, then constant. */
export let API_BASE = ''
/** Served over HTTPS by the static-pages host: no server of its own stands behind the page. */
export let CLOUD_MODE = false
/** Served from this machine or a plain address in the house. */
export let _isLanHost = false

/** The server that the user has chosen instead of the page's own; "" for none. */
export let chosenApi = ''
/** A server that a link names, and that this page would not ask by itself: anybody can write such a link, and the next
 *  login goes there. Neither used nor stored until the user agrees; "" for none. */
export let askedApi = ''

/** Where updates come from, also for a page without a server of its own. */
export const _apiBaseSafe = () => API_BASE || DIRECT_BASE

/** The server that this page asks unless told otherwise. */
let ownApi = ''

/** The addresses that a shell opens are its own, and need no question. */
export const inShell = () => isPackaged(navigator, location.protocol) || inAppShell || inDesktopShell

/** An address as people tell servers apart. */
export const nameOf = (base: string) => base.replace(/^\w+:\/\//, '')
const hostOf = (base: string) => nameOf(base).split('/')[0]

/** The server that this address names instead of the page's own; "" for none. Nothing below an own host is one. */
export function otherServer(address: unknown) {
  const base = _onlineBaseClean(address)
  return [location.origin, ownApi].some((own) => hostOf(own) === hostOf(base)) ? '' : base
}

export function startApiBase() {
  const { protocol, hostname, origin, search } = location
  CLOUD_MODE = protocol === 'https:' && hostname.endsWith(STATIC_PAGES_DOMAIN)
  _isLanHost = hostname === 'localhost' || /^\d{1,3}(\.\d{1,3}){3}$/.test(hostname)

  const site = hostname === SITE_HOST ? SITE_API_BASE : ''
  const packaged = isPackaged(navigator, protocol)
  ownApi = site || (packaged ? DIRECT_BASE : CLOUD_MODE ? CLOUD_API_BASE : origin)

  const link = _onlineBaseClean(new URLSearchParams(search).get('api'))
  const linked = otherServer(link)
  const before = otherServer(stored(KEY))
  askedApi = linked === before || inShell() ? '' : linked
  const kept = link && !askedApi ? linked : before
  if (kept !== (stored(KEY) ?? '')) store(KEY, kept || null)
  chosenApi = _CAR_MODE || (hostname === SITE_HOST && kept !== linked) ? '' : kept

  API_BASE = _CAR_MODE ? DIRECT_BASE : chosenApi || ownApi
}

/** Where something is kept that counts for one server only: another one must not find it, nor change it. */
export const forThisServer = (key: string) => (chosenApi ? `${key}@${chosenApi}` : key)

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
