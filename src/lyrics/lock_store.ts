import type { CloudLockDoc } from '../../protocol/locks'
import { _accLoggedIn } from '../core/server/account'
import { API_BASE, CLOUD_MODE } from '../core/server/api_base'
import { ask } from '../core/server/ask'
import { inTime } from '../core/server/in_time'
import { isRecord } from '../core/text'
import { _onlineBaseReady } from '../online/bases'
import { _dataFetch, library } from '../online/channels'
import { _cloudCfg } from '../online/cloud_config'
import { _libIsOfficial } from '../online/registry'
import { _plCurLrcs, _plLocks, type CurLrcSnapshot } from './locks'
import type { LockSegment, LyricLine } from './lyric_state'

// Where a song's locked lyrics are kept for other devices: with the library that is being browsed if it is the user's own,
// else with the account, else in the store behind a page without a server.

const PATIENCE_MS = 20_000

/** Which of them it is now; null without one. */
async function store() {
  await _onlineBaseReady()
  if (!_libIsOfficial()) return library
  if (!_accLoggedIn()) return null
  return !CLOUD_MODE && API_BASE ? _dataFetch : 'files'
}

/** What a store holds of a song. */
export interface LockDoc {
  segments: LockSegment[]
  cur: CurLrcSnapshot | null
  /** 0 when the document tells none. */
  updatedAt: number
}

/** A song's document; null when there is none. Rejects when the store cannot be reached. */
export async function _plCloudLockFetch(key: string): Promise<LockDoc | null> {
  const from = await store()
  if (!from) return null
  if (from !== 'files') {
    const { ok, value } = await ask(from, 'GET /api/locks', { query: { k: key } })
    return ok && value?.ok ? asDoc(value.data) : null
  }
  const base = (await _cloudCfg())?.base
  if (!base) return null
  return inTime(PATIENCE_MS, async (signal) => {
    const reply = await fetch(`${base}/locks/${fileName(key)}.json`, { cache: 'no-store', signal })
    return reply.ok ? asDoc(await reply.json()) : null
  })
}

const fileName = (key: string) =>
  encodeURIComponent(key).replace(/[!'()*]/g, (c) => `%${c.charCodeAt(0).toString(16).toUpperCase()}`)

/** Other devices and servers may have written anything: what is malformed must not cost the rest. */
export function asDoc(value: unknown): LockDoc | null {
  if (!isRecord(value)) return null
  const { segments, cur, updatedAt } = value
  const finite = Number.isFinite
  const isSegment = (one: unknown): one is LockSegment => {
    const { start, end, lines } = (one ?? {}) as Partial<LockSegment>
    return finite(start) && finite(end) && (start as number) <= (end as number) && Array.isArray(lines)
  }
  const isLine = (one: unknown): one is LyricLine => isRecord(one)
  return {
    segments: (Array.isArray(segments) ? segments : [])
      .filter(isSegment)
      .map((seg) => ({ ...seg, lines: seg.lines.filter(isLine) })),
    cur: isRecord(cur) && typeof cur.lrc === 'string' ? (cur as unknown as CurLrcSnapshot) : null,
    updatedAt: finite(updatedAt) ? (updatedAt as number) : 0,
  }
}

/** Sends the song's locks and lyric as they are now. False when no store has taken them. */
export function writeLocks(key: string): Promise<boolean> {
  const record = _plLocks.get(key)
  return writeDoc(key, {
    segments: record?.segments ?? [],
    cur: _plCurLrcs.get(key) ?? null,
    updatedAt: record?.updatedAt ?? Date.now(),
  })
}

export async function writeDoc(key: string, doc: LockDoc): Promise<boolean> {
  const body = doc as unknown as CloudLockDoc
  try {
    const to = await store()
    if (!to) return false
    if (to !== 'files') return (await ask(to, 'POST /api/locks', { body: { k: key, ...body } })).ok
    const { value } = await ask(_dataFetch, 'GET /api/cloud/lock', { query: { k: key } })
    const { ok, url } = value ?? {}
    if (!ok || !url) return false
    const options = {
      method: 'PUT',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    }
    return (await inTime(PATIENCE_MS, (signal) => fetch(url, { ...options, signal }))).ok
  } catch {
    return false
  }
}
