import type { CloudLockDoc } from '../../protocol/locks'
import { _accLoggedIn } from '../core/server/account'
import { API_BASE, CLOUD_MODE } from '../core/server/api_base'
import { ask } from '../core/server/ask'
import { inTime } from '../core/server/in_time'
import { _dataFetch, library } from '../online/channels'
import { _libIsOfficial } from '../online/registry'
import { _plCurLrcs, _plLocks } from './locks'

// Where a song's locked lyrics are kept for other devices: with the library that is being browsed if it is the user's own,
// else with the account, else in the store behind a page without a server.

const WRITE_MS = 20_000

/** Sends the song's locks and lyric as they are now. False when no store has taken them. */
export async function writeLocks(key: string): Promise<boolean> {
  const record = _plLocks.get(key)
  const body = {
    segments: record?.segments ?? [],
    cur: _plCurLrcs.get(key) ?? null,
    updatedAt: record?.updatedAt ?? Date.now(),
  } as unknown as CloudLockDoc
  try {
    if (!_libIsOfficial()) return (await ask(library, 'POST /api/locks', { body: { k: key, ...body } })).ok
    if (!_accLoggedIn()) return false
    if (!CLOUD_MODE && API_BASE)
      return (await ask(_dataFetch, 'POST /api/locks', { body: { k: key, ...body } })).ok
    const { value } = await ask(_dataFetch, 'GET /api/cloud/lock', { query: { k: key } })
    const { ok, url } = value ?? {}
    if (!ok || !url) return false
    const options = {
      method: 'PUT',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    }
    return (await inTime(WRITE_MS, (signal) => fetch(url, { ...options, signal }))).ok
  } catch {
    return false
  }
}
