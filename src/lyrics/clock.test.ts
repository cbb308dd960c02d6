import { beforeEach, expect, test, vi } from 'vitest'
import { startElement } from '../audio/element'
import { setSource } from '../audio/features'
import { setLeftAt } from '../playback/going_on/interrupted'
import { setItems } from '../songs/list'
import { currentSongSec, setLockActive, setLyricSec, setManual } from './clock'
import { type LockSegment, setLyrics } from './lyric_state'

const song = { name: 'song', size: 1 }
const standsAt = (sec: number) => setLeftAt(song, sec)
const segment = { start: 100, end: 200, lines: [], title: '', artist: '', source: '', alignOffsetSec: 2 }
const now = vi.spyOn(performance, 'now')

beforeEach(() => {
  now.mockReturnValue(5000)
  startElement()
  setItems([song], 0)
  setSource('player')
  setManual(null)
  setLockActive(null)
  setLyrics({ lines: [{ time: 0, text: 'a' }], userOffsetSec: 0 })
})

test('beside the player the lyric goes where the song goes, beside other sound it runs on', () => {
  standsAt(60)
  setLyricSec(30)
  now.mockReturnValue(15_000)
  expect(currentSongSec()).toBe(30)
  standsAt(75)
  expect(currentSongSec()).toBe(45)

  setSource('system')
  setLyricSec(30)
  now.mockReturnValue(25_000)
  expect(currentSongSec()).toBe(40)
  setLyrics({ lines: [] })
  expect(currentSongSec()).toBe(0)
})

test('an override, else a locked part, times the lyric; when it ends the lines go on from there', () => {
  standsAt(110)
  setLyrics({ userOffsetSec: segment.alignOffsetSec })
  setLockActive(segment satisfies LockSegment)
  expect(currentSongSec()).toBe(12)
  setManual({ kind: 'search', cid: '1', anchorTime: 105, anchorLyricSec: 40 })
  expect(currentSongSec()).toBe(47)

  setManual(null)
  setLockActive(null)
  standsAt(120)
  expect(currentSongSec()).toBe(22)
})
