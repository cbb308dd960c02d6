/*
 * Checks which second of the lyric is reported, with the page clock mocked and the song's position
 * set by hand. The cases move one or the other to show which of them the lyric follows.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { startElement } from '../audio/element'
import { setSource } from '../audio/features'
import { setLeftAt } from '../playback/going_on/interrupted'
import { setItems } from '../songs/list'
import { currentSongSec, setLyricSec, setRuler } from './clock'
import { setLyrics } from './lyric_state'

const song = { name: 'song', size: 1 }
const standsAt = (sec: number) => setLeftAt(song, sec)
const segment = { start: 100, end: 200, lines: [], title: '', artist: '', source: '', alignOffsetSec: 2 }
const now = vi.spyOn(performance, 'now')

beforeEach(() => {
  now.mockReturnValue(5000)
  startElement()
  setItems([song], 0)
  setSource('player')
  setRuler(null)
  setLyrics({ lines: [{ time: 0, text: 'a' }], userOffsetSec: 0 })
})

test('beside the player the lyric goes where the song goes, beside other sound it runs on', () => {
  standsAt(60)
  setLyricSec(30)
  now.mockReturnValue(15_000)
  expect(currentSongSec()).toBe(30)
  standsAt(75)
  // Second 30 was set at song second 60, an offset of -30, so 75 gives 45.
  expect(currentSongSec()).toBe(45)

  setSource('system')
  setLyricSec(30)
  now.mockReturnValue(25_000)
  // Ten page seconds after 30 was set, with the song unmoved.
  expect(currentSongSec()).toBe(40)
  setLyrics({ lines: [] })
  expect(currentSongSec()).toBe(0)
})

test('a lock times its lyric; when it ends the lines go on from there', () => {
  standsAt(110)
  setRuler({ by: 'lock', seg: segment })
  // 110 - 100 + 2 = 12.
  expect(currentSongSec()).toBe(12)
  // Keeps 12 - 110 = -98 as the offset, so 120 gives 22.
  setRuler(null)
  standsAt(120)
  expect(currentSongSec()).toBe(22)
})
