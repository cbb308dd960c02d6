import { type IDBPDatabase, openDB } from 'idb'
import { type Patch, withoutCovers } from '../../protocol/covers'
import { IDB_NAME, IDB_VER, type Schema, type StoreName } from '../core/db/schema'
import {
  _dlMetaKey,
  _dlSegKey,
  _LF_SEG,
  _lfMetaKey,
  _lfSegKey,
  _PL_SEG,
  type DlMeta,
  type LfMeta,
  segRun,
  sliceChunks,
} from '../storage/chunks'
import { _SW_STREAM_PREFIX, type LfileMessage } from '../storage/stream_messages'
import { _swDiag, tellPages } from './messages'

// Songs as a server would send them: the player asks for ranges and seeks as it likes, and nobody ever holds a whole
// big song. Looked for in turn: a file that the page handed over, the chunks of a local song, the chunks of a download
// under way. The browser stops an idle worker, which then has forgotten the files: it asks the pages for them again.

/** The most that one answer carries: phones gave up on longer ones. */
const _SW_RESP_MAX = 8 * 1024 * 1024
const ASK_MS = 1500

const LFILE = new Map<string, File>()
const waiting = new Map<string, Set<() => void>>()

export function takeMessage(data: Partial<LfileMessage> | null) {
  if (data?.type !== 'lfile' || !data.key) return
  const key = String(data.key)
  if (!data.file) return void LFILE.delete(key)
  LFILE.set(key, data.file)
  for (const go of waiting.get(key) ?? []) go()
}

/** Asks the pages for a file that an earlier worker had. */
async function askedFile(key: string): Promise<File | undefined> {
  if (await tellPages({ type: 'lfile?', key }))
    await new Promise<void>((resolve) => {
      const all = waiting.get(key) ?? new Set()
      const end = () => {
        clearTimeout(timer)
        all.delete(end)
        if (!all.size) waiting.delete(key)
        resolve()
      }
      const timer = setTimeout(end, ASK_MS)
      waiting.set(key, all.add(end))
    })
  return LFILE.get(key)
}

export async function streamResponse(request: Request): Promise<Response> {
  const range = request.headers.get('range')
  const key = decoded(new URL(request.url).pathname.slice(_SW_STREAM_PREFIX.length))
  const keys = [...new Set([key, decoded(key)])]
  try {
    for (const one of keys) {
      const reply = await fileStream(one, LFILE.get(one), range)
      if (reply) return reply
    }
    for (const one of keys) {
      const reply = (await localStream(one, range)) ?? (await downloadStream(one, range))
      if (reply) return reply
    }
    const reply = await fileStream(key, await askedFile(key), range)
    if (reply) return reply
  } catch {}
  _swDiag(`404 ${key.slice(0, 64)} range=${range ?? '-'}`)
  const headers = { 'content-type': 'text/plain; charset=utf-8', ...always }
  return new Response('SW: local file not registered', { status: 404, headers })
}

function decoded(text: string) {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** First and last byte that a Range header asks for; null when it names none, 'none' when the song has none of them. */
function _swRange(header: string | null, size: number): [number, number] | 'none' | null {
  const [, from = '', to = ''] = /bytes=(\d*)-(\d*)/.exec(header ?? '') ?? []
  if (!from && !to) return null
  const s = from ? Number(from) : Math.max(0, size - Number(to))
  const e = from && to ? Math.min(Number(to), size - 1) : size - 1
  return s > e || s >= size ? 'none' : [s, e]
}

const always = { 'accept-ranges': 'bytes', 'cache-control': 'no-store' }

type Read = (from: number, to: number) => Blob | null | Promise<Blob | null>

/** What hides the covers of the last songs from the player. */
const known = new Map<string, Promise<Patch[]>>()
function covers(song: string, size: number, read: Read) {
  const key = `${song} ${size}`
  const patches =
    known.get(key) ??
    withoutCovers(async (from, to) => {
      const bytes = await read(from, Math.min(to, size))
      return new Uint8Array((await bytes?.arrayBuffer()) ?? 0)
    }, size).catch(() => [])
  known.delete(key)
  known.set(key, patches)
  for (const old of [...known.keys()].slice(0, -8)) known.delete(old)
  return patches
}

/** Answers with the bytes that `read` cuts out, or with nothing when it has none. */
async function answer(
  song: string,
  header: string | null,
  size: number,
  type: string,
  read: Read,
): Promise<Response | null> {
  const range = _swRange(header, size)
  if (range === 'none')
    return new Response(null, { status: 416, headers: { ...always, 'content-range': `bytes */${size}` } })
  const from = range?.[0] ?? 0
  const to = range ? Math.min(range[1] + 1, from + _SW_RESP_MAX) : size
  let body = await read(from, to)
  if (!body?.size) return null
  for (const { at, bytes } of await covers(song, size, read)) {
    const there = bytes.subarray(Math.max(0, from - at), Math.max(0, from + body.size - at))
    const start = Math.max(0, at - from)
    if (there.length) body = new Blob([body.slice(0, start), there, body.slice(start + there.length)])
  }
  const headers: Record<string, string> = {
    ...always,
    'content-type': type || 'audio/mpeg',
    'content-length': String(body.size),
  }
  if (range) headers['content-range'] = `bytes ${from}-${from + body.size - 1}/${size}`
  return new Response(body, { status: range ? 206 : 200, headers })
}

const fileStream = (key: string, file: File | undefined, range: string | null) =>
  file ? answer(key, range, file.size, file.type, (from, to) => file.slice(from, to)) : null

/** A song of this device, stored in chunks. */
async function localStream(key: string, range: string | null) {
  const meta = await record<LfMeta>('lf', _lfMetaKey(key))
  if (!meta || !(meta.chunks > 0) || !(meta.size > 0)) return null
  const step = meta.chunkSize > 0 ? meta.chunkSize : _LF_SEG
  const reply = await answer(key, range, meta.size, meta.type, async (from, to) => {
    const parts = await sliceChunks((i) => get('files', _lfSegKey(key, i)), step, from, to).catch(() => null)
    const body = new Blob(parts ?? [])
    // With a hole in it the rest would play at the wrong place.
    return body.size === to - from ? body : null
  })
  if (!reply) _swDiag(`lf chunk MISS ${key.slice(0, 32)}`)
  return reply
}

/** What has arrived of a song that is being downloaded. The player takes it for the whole; at its end the page goes on
 *  from the library. */
async function downloadStream(key: string, range: string | null) {
  const meta = await record<DlMeta>('dl', _dlMetaKey(key))
  if (!meta) return null
  const prefix = `${_dlMetaKey(key)}:`
  const keys = await (await database())
    .getAllKeys('files', IDBKeyRange.bound(prefix, `${prefix}\uffff`))
    .catch(() => [])
  const count = segRun(_dlMetaKey(key), keys)
  const full = count * _PL_SEG
  // The last chunk of a download that was broken off is short.
  const size = meta.bytes > full - _PL_SEG && meta.bytes < full ? meta.bytes : full
  return answer(key, range, size, '', async (from, to) => {
    const parts = await sliceChunks((i) => get('files', _dlSegKey(key, i)), _PL_SEG, from, to).catch(
      () => null,
    )
    return parts && new Blob(parts)
  })
}

async function record<T>(kind: string, key: string): Promise<T | undefined> {
  try {
    return (await get('meta', key)) as T | undefined
  } catch (error) {
    _swDiag(`${kind} idb ERR ${(error as Error).message}`)
  }
}

let opening: Promise<IDBPDatabase<Schema>> | undefined

const get = async (store: StoreName, key: string) => (await database()).get(store, key)

/** The page's database. It alone makes the stores: opened first from here, it would stay empty for ever. */
function database() {
  const forget = () => {
    opening = undefined
  }
  opening ??= new Promise((resolve, reject) => {
    openDB<Schema>(IDB_NAME, IDB_VER, {
      upgrade: (_db, _old, _new, tx) => tx.abort(),
      blocked: () => reject(new Error('idb blocked')),
      blocking: (_old, _new, opened) => {
        ;(opened.target as IDBDatabase).close()
        forget()
      },
      terminated: forget,
    }).then(resolve, reject)
  })
  opening.catch(forget)
  return opening
}
