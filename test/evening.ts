// The scenery of random evenings: songs that lie anywhere, libraries and a drive that come and go, and a page whose clock
// runs as fast as it can.
import { vi } from 'vitest'
import { startElement } from '../src/audio/element'
import { startLink } from '../src/audio/link'
import { startOutput } from '../src/audio/output'
import { idbGet, idbPut } from '../src/core/db/db'
import { startPageLife } from '../src/core/page_life'
import { startAccount } from '../src/core/server/account'
import { startApiBase } from '../src/core/server/api_base'
import { startStatus } from '../src/core/status/status'
import { _onlineBaseReady } from '../src/online/bases'
import { _libConnect, _libUpsert } from '../src/online/registry'
import { _plCloudCache } from '../src/playback/copies/download_cache'
import { playbackStarts } from '../src/playback/starts'
import type { PlaylistItem } from '../src/songs/list'
import { chooseFolder } from '../src/storage/folder'
import { type Feed, simulatePlayer } from './simulated_player'

export const SONG_S = 40
/** How much of a song is here that was not downloaded whole. */
const PART = 0.4

/** Where a song is. Its name tells it. */
export const KINDS = [
  'own', // a file that the page holds
  'stored', // on this device
  'cleared', // was there, until the browser cleared its storage
  'drive', // in the folder on a drive
  'both', // there, and in the official library
  'part', // in the official library, and its beginning here
  'cloud', // in the official library
  'home', // in the user's own one
  'anew', // in the official library, which was set up anew and has it under another id
  'removed', // no longer in the library that still lists it
  'broken', // here, but it is no music
] as const
export type Kind = (typeof KINDS)[number]

const HOME = 'http://192.168.1.9:8000'
/** Libraries by their ids; the first place is this device. */
export const PLACES = [undefined, 'official', `c:${HOME}`]
/** What a library does. One that denies its songs is there all the same. */
export const STATES = ['there', 'refuses', 'hangs', 'gone', 'login', 'denies'] as const
type State = (typeof STATES)[number]
export const world = { official: 'there' as State, home: 'there' as State, drive: true }

export const kindOf = (name: string) => name.replace(/\d+/, '') as Kind

/** Whether somebody could hear the song now. */
export function isToBeHad({ name, dirFile }: PlaylistItem) {
  const kind = kindOf(name)
  if (kind === 'own' || kind === 'stored') return true
  if (kind === 'drive') return world.drive
  if (kind === 'home') return world.home === 'there'
  if (kind === 'part' || kind === 'cloud' || kind === 'anew') return world.official === 'there'
  // What is streamed since its drive was away is looked for there at the next start of the page.
  return kind === 'both' && ((world.drive && !!dirFile) || world.official === 'there')
}

/** Whether its library says that it does not give it. */
export const isDenied = (name: string) =>
  kindOf(name) === 'home'
    ? world.home === 'denies'
    : kindOf(name) === 'removed' ||
      (world.official === 'denies' && ['both', 'part', 'cloud', 'anew'].includes(kindOf(name)))

/** Seconds of music until now, and since which of them songs of each kind can be heard. */
export let music = 0
const since = new Map<Kind, number>()
/** By then the page knows that a library is back. */
const KNOWN_S = 25

/** Everything is there, and has been for long. */
export function putInOrder() {
  Object.assign(world, { official: 'there', home: 'there', drive: true })
  for (const kind of KINDS) since.set(kind, -Infinity)
}

/** Call it every second. */
export function passSecond(isMusic: boolean) {
  music += Number(isMusic)
  for (const kind of KINDS) {
    if (!isToBeHad({ name: kind })) since.delete(kind)
    else if (!since.has(kind)) since.set(kind, music)
  }
}

/** Whether the song can be heard, and everybody could know it at that second of the music. */
export const isSure = (name: string, at: number) =>
  isToBeHad({ name }) && (since.get(kindOf(name)) ?? Infinity) <= at - KNOWN_S

const MP3 = { type: 'audio/mpeg' }
const fileOf = (name: string) => new File([name], name, MP3)
export function entry(kind: Kind, i: number): PlaylistItem {
  const name = kind + i
  const song = { name, size: 1 }
  const at = { oid: name, lib: 'official' }
  if (kind === 'own' || kind === 'broken') return { ...song, file: fileOf(name) }
  if (kind === 'stored' || kind === 'cleared') return { ...song, idbKey: name }
  if (kind === 'drive') return { ...song, dirFile: name }
  if (kind === 'part')
    return { ...song, ...at, size: 1000, partial: true, file: new File(['.'.repeat(PART * 1000)], name, MP3) }
  if (kind === 'both') return { ...song, ...at, dirFile: name }
  const home = kind === 'home'
  return {
    ...song,
    ...at,
    ...(home && { lib: `c:${HOME}` }),
    url: `${home ? HOME : location.origin}/api/online/file?id=${name}`,
    online: true,
  }
}

// What the player gets.

const libraryAt = (address: string) => (address.startsWith(HOME) ? world.home : world.official)

/** So begin the ids of a library that was set up anew. */
const AGAIN = 'again-'
const isUnknown = (id: string) => /^(removed|anew)/.test(id)

const files = new Map<string, string>()
function find(address: string): Feed | null {
  const id = files.get(address) ?? new URL(address, location.href).searchParams.get('id') ?? ''
  const name = id.replace(AGAIN, '')
  const kind = kindOf(name)
  const isFile = address.startsWith('blob:')
  if (!name || (isFile && !files.has(address))) return null
  return {
    name,
    seconds: isFile && kind === 'part' ? PART * SONG_S : SONG_S,
    now() {
      if (kind === 'broken' || isUnknown(id)) return 'refuses'
      if (isFile) return world.drive || !['drive', 'both'].includes(kind) ? 'gives' : 'refuses'
      const state = libraryAt(address)
      return state === 'there' ? 'gives' : state === 'hangs' ? 'hangs' : 'refuses'
    },
  }
}

// What the network says.

/** When it was asked. */
const questions: number[] = []

/** A long list takes its time. */
const LIST_MS = 10_000
const list = () => ({
  ok: true,
  items: KINDS.map((_, i) => ({ id: `${AGAIN}anew${i}`, name: `anew${i}`, size: 1 })),
})

/** One that comes at once: the browser's own takes real time. */
const bodyOf = (text: string) =>
  new ReadableStream({
    start(body) {
      body.enqueue(new TextEncoder().encode(text))
      body.close()
    },
  })

function answer(input: RequestInfo | URL, { signal }: RequestInit = {}): Promise<Response> {
  const { href, pathname, searchParams } = new URL(String(input), location.href)
  const state = libraryAt(href)
  questions.push(performance.now())
  return new Promise((resolve, reject) => {
    signal?.addEventListener('abort', () => reject(new DOMException('', 'AbortError')))
    const say = (status: number, type: string, text: string) =>
      resolve(new Response(bodyOf(text), { status, headers: { 'content-type': type } }))
    setTimeout(
      () => {
        if (state === 'hangs') return
        // Without addresses the page goes by those that it knows.
        if (state === 'refuses' || /config|health/.test(pathname)) reject(new TypeError('Failed to fetch'))
        else if (state === 'gone') say(502, 'text/html', '')
        else if (state === 'login') say(200, 'text/html', '<form>')
        else if (pathname.endsWith('/list')) say(200, 'application/json', JSON.stringify(list()))
        else if (state === 'denies' || isUnknown(searchParams.get('id') ?? ''))
          say(404, 'application/json', '{"error":"没有这首歌"}')
        else say(206, 'audio/mpeg', 'x')
      },
      pathname.endsWith('/list') ? LIST_MS : 30,
    )
  })
}

// The clock.

/** What takes real time is waited for while the clock stands. */
const busy = new Set<Promise<unknown>>()
const { port1, port2 } = new MessageChannel()
const breathe = () =>
  new Promise((resolve) => {
    port1.onmessage = resolve
    port2.postMessage(0)
  })

let rounds = 0
const settled = async () => {
  if (++rounds % 500 === 0) await breathe()
  for (let i = 0; i < 30; i++) await null
  while (busy.size) {
    await Promise.allSettled(busy)
    await breathe()
  }
}

/** So much of the evening passes; `look` is called every second. */
export async function pass(ms: number, look = () => {}) {
  const end = performance.now() + ms
  const timer = setInterval(look, 1000)
  setTimeout(() => {}, ms)
  try {
    while (performance.now() < end) {
      await settled()
      vi.advanceTimersToNextTimer()
    }
    await settled()
  } finally {
    clearInterval(timer)
  }
}

/** The page with its player, two libraries and a folder on a drive. `core/db/db` and `download_cache` must be spied on. */
export async function openPage() {
  vi.mocked(idbGet).mockImplementation(
    async (_, key) => (/^stored/.test(key) ? fileOf(key) : undefined) as never,
  )
  vi.mocked(idbPut).mockResolvedValue()
  vi.mocked(_plCloudCache).mockResolvedValue(undefined as never)
  navigator.storage.getDirectory = () => Promise.reject(new Error('no store'))
  localStorage.setItem('zv_token', 't')
  localStorage.setItem('zv_acc_name', 'me')
  const { arrayBuffer } = Blob.prototype
  Blob.prototype.arrayBuffer = function () {
    const work = arrayBuffer.call(this)
    busy.add(work)
    void work.finally(() => busy.delete(work))
    return work
  }
  const { createObjectURL, revokeObjectURL } = URL
  URL.createObjectURL = (file: File) => {
    const url = createObjectURL(file)
    files.set(url, file.name)
    return url
  }
  URL.revokeObjectURL = (url) => {
    revokeObjectURL(url)
    files.delete(url)
  }
  window.fetch = answer
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'],
    now: new Date(2026, 0, 5, 20),
  })
  simulatePlayer(find)
  startPageLife()
  startApiBase()
  startAccount()
  startStatus()
  startElement()
  startOutput()
  startLink()
  const { _startupRestore, startMakeGood, startCutCopies, startSnapshot, startMediaSession, ...starts } =
    playbackStarts
  for (const start of Object.values(starts)) start()
  await Promise.all([_onlineBaseReady(), pass(100)])
  _libUpsert(HOME)
  _libConnect(`c:${HOME}`, false)
  await chooseFolder({
    name: 'drive',
    getFileHandle: async (name: string) => {
      if (!world.drive) throw new DOMException('', 'NotFoundError')
      return { getFile: async () => fileOf(name) }
    },
    async *keys() {
      if (world.drive) yield 'x'
    },
    async *entries() {},
  } as never)
}

/** How often the network was asked within the last minute. */
export function askedLately() {
  while ((questions[0] ?? Infinity) < performance.now() - 60_000) questions.shift()
  return questions.length
}
