import { _idb, idbDelete, idbGet, idbPut } from '../db/db'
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

const valid = () => otherServer(stored(OWNER)) === chosenApi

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

/** The login was ended in this page's life: no copy may bring it back. */
let ended = false

/** Stores a login's token, "" to log out. On login call it before `_accSetName`. */
export function _accSetToken(token: string) {
  if (token) store(OWNER, chosenApi)
  else if (!valid()) return
  ended = !token
  set(TOKEN, 'acc_token', token)
}

export function _accSetName(name: string) {
  if (valid()) set(NAME, 'acc_name', name)
}

/** The database keeps a copy, since a platform may clear the key-value storage alone. Nothing empty is ever written
 *  there: the next start refills the storage from it. */
function set(key: string, copy: string, value: string) {
  store(key, value || null)
  if (!_idb) return
  const writes = value
    ? [idbPut('meta', copy, value), idbPut('meta', 'acc_api', chosenApi)]
    : [idbDelete('meta', copy)]
  for (const write of writes) write.catch(() => {})
}

/** Fills the key-value storage from those copies where it lost them, once it is known again whose records these are. Tells
 *  what came back; never rejects. */
export async function restoreLogin(): Promise<string[]> {
  const back: string[] = []
  try {
    await keptCompared
    const copies = [
      ['token', TOKEN],
      ['name', NAME],
    ] as const
    const api = await idbGet('meta', 'acc_api')
    for (const [what, key] of copies) {
      const copy = await idbGet('meta', `acc_${what}`)
      if (stored(key) || typeof copy !== 'string' || /^(null|undefined)?$/.test(copy)) continue
      if (ended) {
        await idbDelete('meta', `acc_${what}`)
        continue
      }
      if (what === 'token' || stored(OWNER) === null) store(OWNER, typeof api === 'string' ? api : '')
      store(key, copy)
      back.push(what)
    }
  } catch {}
  return back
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
