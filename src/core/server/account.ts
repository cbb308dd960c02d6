import { _idb, _idbReq, idbEntries } from '../db/db'
import { keptCompared } from '../db/kept'
import { onStoredElsewhere, store, stored, storedJson, storeJson } from '../store'
import { isRecord } from '../text'
import { API_BASE, chosenApi, forThisServer, otherServer } from './api_base'

// A login belongs to the server that gave it, and to the addresses which that server itself has named. Nobody else hears
// it, whatever a link or something stored says. While another server is chosen, the page is logged out there, and the
// stored login stays as it is.

const TOKEN = 'zv_token'
const NAME = 'zv_acc_name'
/** The chosen server that gave the login. Older logins have no such note: they count for the page's own. */
const OWNER = 'zv_token_api'

const valid = () => {
  const owner = stored(OWNER) ?? ''
  return owner === chosenApi || otherServer(owner) === chosenApi
}

const NAMED = 'zv_api_named'
/** What the account's server has named as its own too: its library, and faster ways to the songs there. */
interface Named {
  library?: string
  media?: string
  direct?: string
}
export let named: Readonly<Named> = {}
export function hasNamed(bases: Named) {
  named = { ...named, ...bases }
  storeJson(forThisServer(NAMED), named)
}

export function startAccount() {
  named = storedJson(forThisServer(NAMED), {}, isRecord)
}

/** Whether a server may hear the login and what belongs to the account. Everything that sends such things asks here. */
export const hearsLogin = (base: string) => !!base && [API_BASE, ...Object.values(named)].includes(base)

export const _accToken = () => (valid() && stored(TOKEN)) || ''
export const _accName = () => (valid() && stored(NAME)) || ''
/** A name alone is no login. */
export const _accLoggedIn = () => _accToken() !== ''
/** Libraries go by the name: they still send their songs when the login has expired. */
export const _accKnown = () => _accLoggedIn() || _accName() !== ''

/** Another tab has logged in or out. A login is told twice: its name comes after its token. */
export const onLoginElsewhere = (run: () => void) => onStoredElsewhere([TOKEN, NAME], run)

/** Stores a login's token, "" to log out. On login call it before `_accSetName`. */
export function _accSetToken(token: string) {
  if (token) store(OWNER, chosenApi)
  else if (!valid()) return
  set(TOKEN, token)
}

export function _accSetName(name: string) {
  if (valid()) set(NAME, name)
}

/** When the login was changed last. */
const TIME = 'zv_token_at'
const changedAt = () => Number(stored(TIME)) || 0

function set(key: string, value: string) {
  store(key, value || null)
  store(TIME, String(Math.max(Date.now(), changedAt() + 1)))
  copyLogin()
}

/** The database keeps copies: a platform may clear the small storage alone, and a browser that is killed loses minutes
 *  of it. */
const COPIES = { token: TOKEN, name: NAME, api: OWNER, at: TIME }

function copyLogin() {
  if (!_idb) return
  const copies = Object.entries(COPIES).map(([copy, key]) => [`acc_${copy}`, stored(key)] as const)
  // Nothing empty is ever written there.
  _idbReq('meta', 'readwrite', (meta) =>
    Promise.all(copies.map(([copy, value]) => (value ? meta.put(value, copy) : meta.delete(copy)))),
  ).catch(() => {})
}

/** Takes the copies where they are newer or the storage was cleared, once it is known again whose records these are.
 *  Tells what that has changed of the login; never rejects. */
export async function restoreLogin(): Promise<string[]> {
  try {
    await keptCompared
    const found = Object.fromEntries(await idbEntries('meta', 'acc_'))
    const copy = (name: string) => String(found[`acc_${name}`] ?? '').replace(/^(null|undefined)$/, '')
    const [here, there] = [changedAt(), Number(copy('at')) || 0]
    // The user was faster than the database.
    if (here > there) copyLogin()
    if (here > there || (here === there && (stored(TOKEN) || stored(NAME)))) return []
    const back = Object.entries(COPIES).filter(([name, key]) => copy(name) !== (stored(key) ?? ''))
    for (const [name, key] of back) store(key, copy(name) || null)
    return back.map(([name]) => name).filter((name) => name === 'token' || name === 'name')
  } catch {
    return []
  }
}

/** The options of a request to that server, with the user's identity if it may know it; the given object stays as it is. */
export function _withAuth(base: string, options: RequestInit = {}): RequestInit {
  const [token, name] = hearsLogin(base) ? [_accToken(), _accName()] : ['', '']
  if (!token && !name) return { ...options }
  const headers = new Headers(options.headers)
  if (token) headers.set('Authorization', `Bearer ${token}`)
  if (name) headers.set('X-ZV-Account', encodeURIComponent(name))
  return { ...options, headers }
}

/** The account and API service. */
export const _accApi = (path: string, options?: RequestInit) =>
  fetch(API_BASE + path, _withAuth(API_BASE, options))
