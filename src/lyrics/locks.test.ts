import { beforeEach, expect, test } from 'vitest'
import { startElement } from '../audio/element'
import { setSource } from '../audio/features'
import { idbGet, idbPut, openDatabase } from '../core/db/db'
import { setLeftAt } from '../playback/going_on/interrupted'
import { setItems } from '../songs/list'
import { ruler, setLyricSec, setRuler } from './clock'
import {
  _plCurLrcs,
  _plLocks,
  _plLocksSave,
  _plMakeSegmentFromCurrent,
  _plResolveOverlaps,
  type CurLrcSnapshot,
  type LockRecord,
  startLocks,
} from './locks'
import { parseLRC } from './lrc'
import { type LockSegment, setLyrics } from './lyric_state'

const locks = _plLocks as Map<string, LockRecord>
const snapshots = _plCurLrcs as Map<string, CurLrcSnapshot>

const SONG = 'song|1'
const item = { name: 'song', size: 1 }
const seg = (start: number, end: number, more: Partial<LockSegment> = {}): LockSegment => ({
  start,
  end,
  title: '',
  artist: '',
  source: '',
  lines: [],
  alignOffsetSec: 0,
  ...more,
})

/** The player stands at `sec` of the song, and the lyric at `lyricSec`. */
function standsAt(sec: number, lyricSec: number, last = 240) {
  setLeftAt(item, sec)
  setLyrics({
    lines: [0, last].map((time) => ({ time, text: `${time}` })),
    source: 'netease',
    userOffsetSec: 0,
  })
  setLyricSec(lyricSec)
}

beforeEach(() => {
  startElement()
  setItems([item], 0)
  setSource('player')
  locks.clear()
  snapshots.clear()
  setRuler(null)
})

/** Where the stored segments of each song end. */
async function stored() {
  const locks = (await idbGet('meta', 'locks')) as Record<string, { segments: (LockSegment | null)[] }>
  return Object.fromEntries(
    Object.entries(locks).map(([key, { segments }]) => [key, segments.map((one) => one?.end)]),
  )
}

test('changes made before the stored locks were read replace none of them', async () => {
  await openDatabase()
  await idbPut('meta', 'locks', {
    'malformed|1': { segments: [null, seg(0, 1)], updatedAt: 5 },
    'old|1': { segments: [seg(0, 40), seg(30, 80)], updatedAt: 5 },
    [SONG]: { segments: [seg(1, 2)], updatedAt: 5 },
  })
  await idbPut('meta', 'curlrcs', { 'gone|1': { lrc: '[0:1]x', locked: true } })
  startLocks()
  locks.set(SONG, { segments: [seg(0, 90)] })
  _plLocksSave()
  await expect
    .poll(async () => [await stored(), await idbGet('meta', 'curlrcs')])
    .toMatchObject([{ [SONG]: [90], 'old|1': [35, 80] }, {}])
})

test('saving a song’s locks leaves what another tab has stored for others', async () => {
  await openDatabase()
  startLocks()
  await idbGet('meta', 'locks') // the page has read what there was
  locks.set(SONG, { segments: [seg(0, 90)] })
  await idbPut('meta', 'locks', { 'other|1': { segments: [seg(1, 2)], updatedAt: 5 } })
  _plLocksSave()
  await expect.poll(stored).toEqual({ 'other|1': [2], [SONG]: [90] })
})

test.each<[string, [number, number][], [number, number, number][]]>([
  [
    'cut in the middle',
    [
      [30, 80],
      [0, 40],
    ],
    [
      [0, 35, 0],
      [35, 80, 5],
    ],
  ],
  [
    'one within another',
    [
      [10, 50],
      [11, 12],
    ],
    [
      [10, 12, 0],
      [12, 12, 1],
    ],
  ],
  [
    'three',
    [
      [0, 100],
      [50, 60],
      [55, 120],
    ],
    [
      [0, 58, 0],
      [58, 60, 8],
      [60, 120, 5],
    ],
  ],
  [
    'hardly any overlap',
    [
      [0, 10],
      [9.9995, 20],
    ],
    [
      [0, 10, 0],
      [9.9995, 20, 0],
    ],
  ],
])('overlapping segments, %s; their lines stay in place', (_, given, expected) => {
  const record = { segments: given.map(([start, end]) => seg(start, end)) }
  _plResolveOverlaps(record)
  expect(record.segments.map(({ start, end, alignOffsetSec }) => [start, end, alignOffsetSec])).toEqual(
    expected,
  )
})

test.each<
  [string, [sec: number, lyricSec: number, last: number], [number, number][], [number, number, number]]
>([
  ['begins where the lyric did', [100, 10, 12], [], [90, 120, 0]],
  ['a lyric that is ahead of the song', [10, 30, 200], [], [0, 200, 20]],
  [
    'fills only the free gap',
    [200, 120, 240],
    [
      [100, 160],
      [250, 300],
    ],
    [160, 250, 80],
  ],
  ['covers its place when the lyric is over', [300, 100, 40], [], [200, 301, 0]],
  ['lies where the lyric has yet to begin', [10, -190, 60], [[20, 180]], [200, 260, 0]],
])('a new segment: %s', (_, [sec, lyricSec, last], locked, expected) => {
  locks.set(SONG, { segments: locked.map(([start, end]) => seg(start, end)) })
  standsAt(sec, lyricSec, last)
  const { start, end, alignOffsetSec } = _plMakeSegmentFromCurrent() as LockSegment
  expect([start, end, alignOffsetSec].map((n) => Math.round(n * 10) / 10)).toEqual(expected)
})

test('the lyric that was locked last is kept for the rest of the song, and goes with its lock', () => {
  standsAt(60, 60)
  const lines = [0, 240].map((time) => ({ time, text: `${time}` }))
  const last = seg(0, 90, { title: 'last', source: 'netease', lines })
  const record = { segments: [last, seg(100, 120)], updatedAt: Date.now() + 1e6 }
  setRuler({ by: 'lock', seg: last })
  const before = record.updatedAt
  locks.set(SONG, record)
  _plLocksSave()
  expect(record.updatedAt).toBe(before + 1)
  const { lrc, source, locked } = _plCurLrcs.get(SONG) ?? {}
  expect([source, locked, parseLRC(lrc).map(({ time }) => time)]).toEqual(['netease_locked', true, [0, 240]])
  record.segments.shift()
  _plLocksSave()
  expect([_plCurLrcs.has(SONG), ruler]).toEqual([false, null])
})
