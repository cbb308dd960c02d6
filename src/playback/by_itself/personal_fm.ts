import { onPlayer } from '../../audio/element'
import { event } from '../../core/events'
import { keepNewest, onStoredElsewhere, storedJson, storeJson } from '../../core/store'
import { ago, clamp, isRecord } from '../../core/text'
import { songStarted } from '../../songs/events'
import { _plLikedKeys } from '../../songs/favourites'
import { _plKey } from '../../songs/key'
import type { PlaylistItem } from '../../songs/list'
import { _zvArtist } from '../../songs/tags'
import { _zvCountOf } from '../heard/statistics'
import { playRequest } from '../request'
import { _plSrcKeys, renewSrcKeys, sequenceChanged } from '../transport'
import { daysSince, keysOf, playInOrder, type Scored, songPool } from './daily_mix'

// An endless sequence for the user's taste. It runs as long as it is what "next" walks through: whatever replaces that
// sequence ends it.

const KEY = 'zv_fm_skip_v1'
const MOST_SKIPPED = 300
/** A song left sooner was not wanted. */
const QUICK_MS = 20_000
const FIRST = 40
const MORE = 20
/** So many songs are always ahead. */
const AHEAD = 5
/** A new round leaves out what was heard last. */
const FRESH = 10

interface FmSkipEntry {
  /** Quick skips, at most 9, and when the last one was. */
  n: number
  ts: number
}
type Song = Pick<Scored, 'key' | 'it'>

let _zvFmSkips: Record<string, FmSkipEntry> = {}
let queue: readonly string[] = []
/** The song that plays now, and since when it sounds. */
let current = { key: '', since: 0 }
/** Songs that followed the first one. */
export let fmPlayed = 0
export const fmChanged = event('fmChanged')
export const fmActive = () => _plSrcKeys === queue

const skipsOf = (key: string) => Math.min(9, Number(_zvFmSkips[key]?.n) || 0)
function setSkips(skips: Record<string, FmSkipEntry>) {
  _zvFmSkips = skips
  keepNewest(_zvFmSkips, MOST_SKIPPED, (entry) => entry?.ts)
  storeJson(KEY, _zvFmSkips)
}

const artistOf = (it: PlaylistItem) => _zvArtist(it).trim().toLowerCase()

/** How much the user likes each artist; 1 for the favourite. */
function _zvFmAffinity(pool: readonly Song[]): Map<string, number> {
  const taste = new Map<string, number>()
  for (const { key, it } of pool) {
    const artist = artistOf(it)
    const value = 1.2 * Math.log(1 + _zvCountOf(key)) + (_plLikedKeys.has(key) ? 2.2 : 0)
    if (artist && value > 0) taste.set(artist, (taste.get(artist) ?? 0) + value)
  }
  const most = [...taste.values()].reduce((a, b) => Math.max(a, b), 0)
  for (const [artist, value] of taste) taste.set(artist, value / most)
  return taste
}

function _zvFmScore({ key, it }: Song, taste: ReadonlyMap<string, number>) {
  const days = daysSince(key)
  return (
    1.6 * Math.log(1 + _zvCountOf(key)) +
    (_plLikedKeys.has(key) ? 6 : 0) +
    4 * (taste.get(artistOf(it)) ?? 0) +
    (days <= 1 ? -1.2 : days > 30 ? 1.5 : 0) -
    2.4 * skipsOf(key) +
    Math.random() * 3
  )
}

/** The next songs, in their order: never more than two of one artist in a row while there is another one. */
export function _zvFmBatch(n = MORE, without: Iterable<string> = []): Scored[] {
  const pool = songPool()
  const taste = _zvFmAffinity(pool)
  const left = new Set(without)
  const songs = pool
    .filter(({ key }) => !left.has(key))
    .map((song) => ({ ...song, sc: _zvFmScore(song, taste) }))
    .sort((a, b) => b.sc - a.sc)
  /** Who has no name is nobody else. */
  const by = ({ it }: Song) => artistOf(it) || it
  const batch: Scored[] = []
  let [last, before]: unknown[] = []
  while (songs.length && batch.length < clamp(Number(n) || MORE, 1, 60)) {
    const fits = songs.findIndex((song) => last !== before || by(song) !== last)
    const [song] = songs.splice(Math.max(0, fits), 1) as [Scored]
    ;[last, before] = [by(song), last]
    batch.push(song)
  }
  return batch
}

/** Begins a new round; tells how many songs it has. */
export function _zvFmStart(): number {
  queue = keysOf(_zvFmBatch(FIRST))
  current = { key: '', since: 0 }
  fmPlayed = 0
  const text = `📻 私人FM：按口味推送 ${queue.length} 首，播完自动续`
  return playInOrder(queue, text, '⚠ 曲库还没有歌，先导入歌曲')
}

/** Sees to it that songs follow; tells how many were added. */
function _zvFmExtend(): number {
  if (!fmActive() || queue.length - 1 - queue.indexOf(current.key) >= AHEAD) return 0
  let round = queue
  let more = _zvFmBatch(MORE, queue)
  if (!more.length) {
    // Everything was there once.
    round = [current.key]
    more = _zvFmBatch(MORE, queue.slice(-FRESH))
  }
  if (more.length) {
    queue = [...round, ...keysOf(more)]
    renewSrcKeys(queue)
  }
  return more.length
}

/** Another song has the player. */
function follow(item: PlaylistItem) {
  const key = _plKey(item)
  if (!fmActive() || key === current.key) return
  const left = current
  current = { key, since: 0 }
  // What stands in for its songs changes nothing.
  if (!queue.includes(key) || !queue.includes(left.key)) return
  fmPlayed++
  // Songs that ended or failed were not left by the user.
  if (!playRequest().auto && ago(left.since) < QUICK_MS)
    setSkips({ ..._zvFmSkips, [left.key]: { n: Math.min(9, skipsOf(left.key) + 1), ts: Date.now() } })
  _zvFmExtend()
  fmChanged()
}

/** For automation; the settings row adds what shows its dialog. */
export const fmHook = {
  start: _zvFmStart,
  extend: _zvFmExtend,
  batch: _zvFmBatch,
  score: _zvFmScore,
  skips: () => _zvFmSkips,
  state: () => ({ active: fmActive(), keys: [...queue], cur: current.key, played: fmPlayed }),
  setSkips,
  clearSkips: () => setSkips({}),
  quit() {
    queue = []
    fmChanged()
  },
}

export function startFm() {
  const read = () => {
    _zvFmSkips = storedJson(KEY, {}, isRecord)
  }
  read()
  onStoredElsewhere([KEY], read)
  songStarted.on(follow)
  onPlayer('playing', () => {
    current.since ||= Date.now()
  })
  sequenceChanged.on(fmChanged)
}
