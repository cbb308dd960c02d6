import { _idb, _idbReady, idbDelete, idbGet, idbPut } from '../db/db'
import { onStoredElsewhere, store, stored } from '../store'
import { API_BASE, chosenApi } from './api_base'

// A login belongs to the API address that it was made with: a link like `?api=https://elsewhere` must not make a
// logged-in page hand its token to a stranger. While another address is chosen, the page is logged out there, and
// the stored login stays as it is.

const TOKEN = 'zv_token'
const NAME = 'zv_acc_name'
const OWNER = 'zv_token_api'

/** Logins from before the mark existed belong to the address that was in force until now. */
export function startAccount() {
  if ((stored(TOKEN) || stored(NAME)) && stored(OWNER) === null) store(OWNER, chosenApi.before)
}

const valid = () => (stored(OWNER) ?? chosenApi.now) === chosenApi.now

export const _accToken = () => (valid() && stored(TOKEN)) || ''
export const _accName = () => (valid() && stored(NAME)) || ''
/** A name alone is no login. */
export const _accLoggedIn = () => _accToken() !== ''

/** Another tab has logged in or out. A login is told twice: its name comes after its token. */
export const onLoginElsewhere = (run: () => void) => onStoredElsewhere([TOKEN, NAME], run)

/** The login was ended in this page's life: no copy may bring it back. */
let ended = false

/** Stores a login's token, "" to log out. On login call it before `_accSetName`. */
export function _accSetToken(token: string) {
  if (token) store(OWNER, chosenApi.now)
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
    ? [idbPut('meta', copy, value), idbPut('meta', 'acc_api', chosenApi.now)]
    : [idbDelete('meta', copy)]
  for (const write of writes) write.catch(() => {})
}

/** Fills the key-value storage from those copies where it lost them. Tells what came back; never rejects. */
export async function restoreLogin(): Promise<string[]> {
  const back: string[] = []
  try {
    await _idbReady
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
      if (stored(OWNER) === null) store(OWNER, typeof api === 'string' ? api : chosenApi.before)
      store(key, copy)
      back.push(what)
    }
  } catch {}
  return back
}

/** The request's options with the user's identity; the given object stays as it is. */
export function _withAuth(options: RequestInit = {}): RequestInit {
  const token = _accToken()
  const name = _accName()
  if (!token && !name) return { ...options }
  const headers = new Headers(options.headers)
  if (token) headers.set('Authorization', `Bearer ${token}`)
  if (name) headers.set('X-ZV-Account', encodeURIComponent(name))
  return { ...options, headers }
}

/** Address of the account and API service. */
const _skApi = (path: string) => (API_BASE || location.origin) + path
export const _accApi = (path: string, options?: RequestInit) => fetch(_skApi(path), _withAuth(options))
