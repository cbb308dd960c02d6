import { StoredMap } from '../core/stored_map'
import { _plFmt } from '../core/text'
import { _plKey } from '../songs/key'
import type { PlaylistItem } from '../songs/list'
import { lengthAt } from './byte_source'
import { mp3Rate } from './mp3'
import { storedFile } from './song_file'

// The length of every song that was played or measured, by song key, so that lists can show it.

const PROBE_MS = 7000
const PROBES = 2

const valid = (sec: unknown): sec is number => typeof sec === 'number' && Number.isFinite(sec) && sec > 0
const rounded = (sec: number) => Math.round(sec * 10) / 10

/** Seconds, to one decimal. */
const lengths = new StoredMap('zv_dur_v1', 8000, (sec) => (valid(sec) ? rounded(sec) : undefined))
/** Lengths of songs that were heard to their end where the header tells another one, or none. */
const heard = new StoredMap('zv_dur_heard', 2000, (sec) => (valid(sec) ? rounded(sec) : undefined))
const probing = new Set<string>()
/** Browsers report the same file with slightly different lengths. */
const SAME_S = 0.6
export const sameLength = (a: number, b: number) => Math.abs(a - b) < SAME_S

/** Remembers a song's length. False when there is nothing to remember. */
export function __zvDurPut(key: string, sec: number): boolean {
  if (!key || !valid(sec)) return false
  const value = rounded(sec)
  if (sameLength(lengths.get(key) ?? -1, value)) return true
  lengths.set(key, value)
  return true
}

/** A song has come to its end there. Headers may guess: they are believed no more. */
export function heardToEnd(key: string, sec: number) {
  if (!key || !valid(sec)) return
  const isAs = (length = -1) => sameLength(length, sec)
  if (isAs(lengths.get(key))) heard.delete(key)
  else if (!isAs(heard.get(key))) heard.set(key, rounded(sec))
}
/** The length at which the song has ended before, where its header tells another one; 0 for all others. */
export const heardLength = (key: string) => heard.get(key) ?? 0
const lengthOf = (key: string) => heard.get(key) ?? lengths.get(key) ?? 0

async function lengthOfFile(file: Blob) {
  const url = URL.createObjectURL(file)
  const length = await lengthAt(url, PROBE_MS)
  URL.revokeObjectURL(url)
  return length
}

/** Length of a song of which only a part is here. 0 when that part tells nothing without the rest. */
async function partialLength(item: PlaylistItem) {
  const { file, size = 0 } = item
  const rate = await mp3Rate(item, size).catch(() => null)
  if (rate) return ((size - rate.off) * 8) / rate.br
  if (!file?.size) return 0
  // Some kinds tell it at their beginning. The others seem as long as what is here of them, and half of that half as long.
  const half = file.slice(0, file.size / 2, file.type)
  const [length = 0, ofHalf = 0] = await Promise.all([file, half].map(lengthOfFile))
  return ofHalf && ofHalf < length * 0.75 ? (length * size) / file.size : length
}

/** Learns it before the song has streamed: the player may take the part for a shorter song. `url`: where all of it is. */
export async function learnLength(item: PlaylistItem, url: string) {
  const key = _plKey(item)
  if (!lengthOf(key)) __zvDurPut(key, (await partialLength(item)) || (await lengthAt(url, PROBE_MS)))
}

/** Reads the length of one entry from its metadata; 0 when there is none within 7 s. */
async function measure(item: PlaylistItem): Promise<number> {
  if (item.partial) return partialLength(item)
  const file = await storedFile(item)
  if (file) return lengthOfFile(file)
  return item.url ? lengthAt(item.url, PROBE_MS) : 0
}

/** Measures up to `max` of the songs whose length is unknown, two at a time. Returns how many that are. `onOne` hears of
 *  each length that was found, `onEnd` that all were tried. */
function probeKeys(
  keys: readonly string[],
  entryOf: (key: string) => PlaylistItem | null | undefined,
  onOne: (key: string, sec: number) => void,
  max = 30,
  onEnd = () => {},
): number {
  const queue: { key: string; entry: PlaylistItem }[] = []
  for (const key of keys) {
    if (queue.length >= max) break
    const entry = lengths.get(key) || probing.has(key) ? null : entryOf(key)
    if (!entry) continue
    probing.add(key)
    queue.push({ key, entry })
  }
  const total = queue.length
  const next = async () => {
    for (let job = queue.shift(); job; job = queue.shift()) {
      const sec = await measure(job.entry)
      probing.delete(job.key)
      if (__zvDurPut(job.key, sec)) onOne(job.key, sec)
    }
  }
  void Promise.all(Array.from({ length: PROBES }, next)).then(onEnd)
  return total
}

/** "1 小时 0 分", "12 分钟", "40 秒". */
function inWords(sec: number) {
  const s = Math.max(0, Math.round(sec))
  const m = Math.floor(s / 60)
  if (s < 60) return `${s} 秒`
  return m < 60 ? `${m} 分钟` : `${Math.floor(m / 60)} 小时 ${m % 60} 分`
}

export const __zvDur = {
  /** Seconds, 0 when unknown. */
  get: lengthOf,
  put: __zvDurPut,
  del(key: string) {
    heard.delete(key)
    return lengths.delete(key)
  },
  count: () => lengths.size,
  sum(keys: readonly string[]) {
    const known = keys.map(lengthOf).filter(Boolean)
    return { count: keys.length, known: known.length, sec: known.reduce((a, b) => a + b, 0) }
  },
  mmss: (sec: number) => _plFmt(Math.max(0, Math.round(sec))),
  fmt: inWords,
  probe: (entry: PlaylistItem, done: (sec: number) => void) => void measure(entry).then(done),
  probeKeys,
  flush: () => lengths.flush(),
  reload: () => lengths.load(),
}

declare global {
  interface Window {
    __zvDur: typeof __zvDur
    __zvDurPut: typeof __zvDurPut
  }
}

export function startDurations() {
  lengths.start()
  heard.start()
  Object.assign(window, { __zvDur, __zvDurPut })
}
