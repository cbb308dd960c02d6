import { beforeEach, expect, test } from 'vitest'
import { startElement } from '../../audio/element'
import { setSource } from '../../audio/features'
import { H, stars, startLayout, W } from '../../core/layout/layout'
import { startStatus } from '../../core/status/status'
import { setLeftAt } from '../../playback/going_on/interrupted'
import { _plKey } from '../../songs/key'
import { setItems } from '../../songs/list'
import { currentSongSec, setLyricSec, setRuler } from '../clock'
import { _plLocks, type LockRecord } from '../locks'
import { setLyrics, shiftLyrics } from '../lyric_state'
import { draggingLyrics, drawDragSeek, startDragSeek } from './drag_seek'
import { MIDDLE, pitch } from './list'

const song = { name: 'song', size: 1 }
const lines = Array.from({ length: 20 }, (_, i) => ({ time: 10 * i, text: `line ${i}` }))
const status = () => document.getElementById('status')?.textContent

beforeEach(() => {
  startStatus()
  startElement()
  startLayout()
  startDragSeek()
  setItems([song], 0)
  setSource('player')
  setRuler(null)
  setLeftAt(song, 105)
  setLyricSec(105)
  setLyrics({ lines, title: 'song', userOffsetSec: 0 })
})

const point = (type: string, x: number, y: number, pointerType: string) =>
  stars.canvas.dispatchEvent(
    new PointerEvent(type, {
      clientX: W / 2 + x,
      clientY: MIDDLE * H + y,
      pointerId: 1,
      isPrimary: true,
      pointerType,
    }),
  )
/** A drag by this way; `meanwhile` happens before the finger lets go. */
function pull(x: number, y: number, { by = 'mouse', meanwhile = () => {} } = {}) {
  point('pointerdown', 0, 0, by)
  for (const share of [0.3, 0.6, 1]) point('pointermove', x * share, y * share, by)
  const began = draggingLyrics()
  meanwhile()
  point('pointerup', x, y, by)
  expect(draggingLyrics()).toBe(false)
  return began
}

test('the line that is pulled to the middle is the one heard now', () => {
  expect(pull(0, 3)).toBe(false)
  expect(currentSongSec()).toBeCloseTo(105, 1)
  expect(pull(0, 3 * pitch())).toBe(true)
  expect(currentSongSec()).toBeCloseTo(70, 1)
  expect(status()).toBe('🎯 拖拽对齐到 01:10.0「line 7」（偏移 -35.0s）')
  pull(0, 99 * pitch())
  expect(currentSongSec()).toBeCloseTo(0, 1)
})

test('within a locked stretch the place is kept with the lock', () => {
  const seg = { start: 30, end: 200, title: '', artist: '', source: '', lines, alignOffsetSec: 0 }
  ;(_plLocks as Map<string, LockRecord>).set(_plKey(song), { segments: [seg] })
  setRuler({ by: 'lock', seg })
  pull(0, pitch())
  expect(currentSongSec()).toBeCloseTo(60, 1)
  expect(seg.alignOffsetSec).toBeCloseTo(-15, 1)
})

test('who lets go beside the buttons, pulls the lines back to their place or only flicks, changes nothing', () => {
  expect(pull(0, 3 * pitch(), { by: 'touch' })).toBe(true)
  pull(W / 2 - 20, 3 * pitch())
  pull(0, 3 * pitch(), { meanwhile: () => point('pointermove', 0, 4, 'mouse') })
  // The list was at its end, and the lines are back before the finger is.
  pull(0, 20 * pitch(), { meanwhile: () => point('pointermove', 0, 10 * pitch(), 'mouse') })
  expect(currentSongSec()).toBeCloseTo(105, 1)
})

test('the first line is taken before it has come, by a pull against the end of the list', () => {
  setLyricSec(-5)
  pull(0, pitch())
  expect(currentSongSec()).toBeCloseTo(0, 1)
})

test('Escape, another lyric and a lost finger change nothing', () => {
  const ends = [
    () => document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })),
    () => point('pointercancel', 0, 0, 'mouse'),
    () => setLyrics({ lines }),
  ]
  for (const meanwhile of ends) pull(0, 2 * pitch(), { meanwhile })
  expect(currentSongSec()).toBeCloseTo(105, 1)
})

test('to the left a mouse takes the lock away; a finger that swipes there means the settings', () => {
  const told = () => {
    drawDragSeek(stars.ctx)
    expect(document.querySelector('.seek-at')?.textContent).not.toBe('松手不作改动')
  }
  expect(pull(-160, 0, { meanwhile: told })).toBe(true)
  expect(status()).toMatch(/^🔓/)
  expect(pull(-160, 0, { by: 'touch' })).toBe(false)
  expect(pull(160, 0, { by: 'touch' })).toBe(true)
  // What the microphone hears is no song that could be locked.
  setSource('mic')
  setLyrics({ lines })
  shiftLyrics(0)
  const zones = () => document.querySelectorAll('#lockOverlay.on .armed').length
  pull(-160, 0, { meanwhile: () => expect(zones()).toBe(0) })
})
