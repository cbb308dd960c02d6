import { store, stored, storeJson } from '../store'
import { isRecord } from '../text'
import { _idb, _idbReq, idbGet } from './db'

// Records that a person would miss: likes, counts, tags, the order of songs. Browsers write their small storage late:
// one that is killed loses minutes of it. So each record also goes to the database at once, and the start takes the
// newer one. Both places keep the time of the last change in a key of its own.

const timeKey = (key: string) => `zv_at:${key}`
const timeHere = (key: string) => Number(stored(timeKey(key))) || 0

/** Names that older versions gave their copies. */
const COPIES: Record<string, string> = { zelvo_liked: 'liked_bak', zelvo_recent: 'recent_bak' }
const copyKey = (key: string) => COPIES[key] ?? `${key}_bak`
/** In the database: when each copy was changed. */
const TIMES = 'bak_times'

const waiting = new Map<string, { value: unknown; at: number }>()
/** Times from before this page's first changes, until the start has compared both places; null from then on. */
let early: Map<string, number> | null = new Map()
let writing = false

/** Stores a record in both places. It is read with `storedJson`, and again when `onStoredElsewhere` says so. */
export function keep(key: string, value: unknown) {
  const before = timeHere(key)
  if (early && !early.has(key)) early.set(key, before)
  // Clocks are put back at times.
  const at = Math.max(Date.now(), before + 1)
  storeJson(key, value)
  store(timeKey(key), String(at))
  waiting.set(key, { value, at })
  void write()
}

/** What changes while a write is under way follows together. */
async function write() {
  while (!early && !writing && _idb && waiting.size) {
    const records = [...waiting]
    waiting.clear()
    writing = true
    await _idbReq('meta', 'readwrite', async (meta) => {
      const times = await meta.get(TIMES)
      const changed = Object.fromEntries(records.map(([key, { at }]) => [key, at]))
      for (const [key, { value }] of records) void meta.put(value, copyKey(key))
      await meta.put({ ...(isRecord(times) && times), ...changed }, TIMES)
    }).catch(() => {}) // the small storage has it
    writing = false
  }
}

const isEmpty = (text: string | null) => !text || text === '[]' || text === '{}'

/** Takes over what is newer in the database than in the small storage, or was cleared away there. The names of what
 *  changed. */
export async function restoreKept(): Promise<string[]> {
  const found = await idbGet('meta', TIMES).catch(() => null)
  const times = isRecord(found) ? found : {}
  const newer: string[] = []
  for (const key of new Set([...Object.keys(COPIES), ...Object.keys(times)])) {
    const at = Number(times[key]) || 0
    const here = early?.get(key) ?? timeHere(key)
    const isNewer = at ? at > here : !here && isEmpty(stored(key))
    const value = isNewer && (await idbGet('meta', copyKey(key)).catch(() => null))
    if (!value || (isEmpty(stored(key)) && isEmpty(JSON.stringify(value)))) continue
    waiting.delete(key)
    storeJson(key, value)
    if (at) store(timeKey(key), String(at))
    newer.push(key)
  }
  early = null
  // As if another tab had written them.
  for (const key of newer) dispatchEvent(new StorageEvent('storage', { key }))
  void write()
  return newer
}
