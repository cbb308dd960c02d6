import { beforeEach, expect, test } from 'vitest'
import { startElement } from '../../audio/element'
import { setSource } from '../../audio/features'
import { openDatabase } from '../../core/db/db'
import { startLayout } from '../../core/layout/layout'
import { part } from '../../core/markup'
import { startStatus } from '../../core/status/status'
import { clearLyrics } from '../../lyrics/apply'
import { setLockActive } from '../../lyrics/clock'
import { _plCurLrcs, _plLocks, type LockRecord } from '../../lyrics/locks'
import { setLyrics } from '../../lyrics/lyric_state'
import { setItems } from '../../songs/list'
import { startSettings } from '../settings/settings'
import { _lvSpanToU, _lvUToSpan, view } from './axis'
import { movedBy } from './gestures'
import { lvOpen, startLockEditor } from './lock_editor'

const locks = _plLocks as Map<string, LockRecord>
const line = (time: number, text: string) => ({ time, text })
const segment = (start: number, end: number) => ({
  start,
  end,
  title: `${start}`,
  artist: '',
  source: '',
  alignOffsetSec: 0,
  lines: [line(8, 'a'), line(10, 'b'), line(10, 'b in English'), line(12, 'c')],
})

beforeEach(async () => {
  startStatus()
  startLayout()
  startElement()
  startSettings()
  await openDatabase()
  setItems(
    [
      { name: 'song', size: 1 },
      { name: 'next', size: 1 },
    ],
    0,
  )
  setSource('player')
  clearLyrics()
  locks.clear()
  localStorage.setItem('lv_span', '60')
  startLockEditor()
})

/** A finger on an element, moved down by so many pixels. */
function drag(el: Element, px: number) {
  const { left, top } = el.getBoundingClientRect()
  const point = (type: string, on: Element, y: number) =>
    on.dispatchEvent(
      new PointerEvent(type, {
        bubbles: true,
        cancelable: true,
        pointerId: 1,
        clientX: left + 2,
        clientY: y,
      }),
    )
  point('pointerdown', el, top + 2)
  for (const share of [0.5, 1]) point('pointermove', part('#lvTrack'), top + 2 + px * share)
  point('pointerup', part('#lvTrack'), top + 2 + px)
}
const drawn = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))

const room = { min: 90, max: 300 }
test.each([
  { by: 5, to: [105, 165, 0, ''] },
  { by: -15, to: [90, 150, 5, 'top'] },
  { by: 200, to: [240, 300, -60, 'bottom'] },
])('a lyric from 100 to 160 that is moved by $by s', ({ by, to }) => {
  const { start, end, alignOffsetSec, cut } = movedBy(segment(100, 160), by, room)
  expect([start, end, alignOffsetSec, cut]).toEqual(to)
})

test('what was cut off at the top comes back when the lyric is pulled down', () => {
  const cut = { start: 90, end: 150, alignOffsetSec: 5 }
  expect(movedBy(cut, 3, room)).toMatchObject({ start: 93, alignOffsetSec: 2 })
})

test('the zoom rail and its thumb agree', () => {
  const bounds = { lo: 10, hi: 3600 }
  for (const span of [10, 60, 3600]) expect(_lvUToSpan(_lvSpanToU(span, bounds), bounds)).toBeCloseTo(span)
})

test('a text moves with its translation; Enter writes the next line', async () => {
  const seg = segment(0, 40)
  locks.set('song|1', { segments: [seg] })
  lvOpen('picture')
  await drawn()
  drag(part('.lv-line'), 0)
  await drawn()
  const pxPerSec = part('#lvTrack').clientHeight / view.span
  const inputs = () => [...document.querySelectorAll<HTMLInputElement>('.lv-line-inp')]
  drag(part('.lv-line-t', inputs()[1]?.parentElement as Element), pxPerSec)
  expect(seg.lines.map(({ time }) => Math.round(time * 10) / 10)).toEqual([8, 11, 11, 12])
  drag(part('.lv-line-t', inputs()[2]?.parentElement as Element), 10 * pxPerSec)
  expect(seg.lines[2]?.time).toBe(11.95) // not past the next line
  drag(inputs()[3] as Element, 0)
  expect(document.activeElement).toBe(inputs()[3])
  inputs()[3]?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
  expect([
    seg.lines.at(-1),
    inputs().indexOf(document.activeElement as HTMLInputElement),
    inputs().length,
  ]).toEqual([line(13, ''), 4, 5])
})

test('what was typed is saved for its own song, also when the next one has begun', async () => {
  const seg = segment(0, 40)
  locks.set('song|1', { segments: [seg], updatedAt: 1 })
  locks.set('next|1', { segments: [segment(0, 9)], updatedAt: 1 })
  lvOpen('picture')
  await drawn()
  drag(part('.lv-line'), 0)
  const input = part<HTMLInputElement>('.lv-line-inp')
  input.value = 'corrected'
  input.dispatchEvent(new Event('input'))
  setItems(
    [
      { name: 'song', size: 1 },
      { name: 'next', size: 1 },
    ],
    1,
  )
  await expect.poll(() => locks.get('song|1')?.updatedAt).toBeGreaterThan(1)
  expect([seg.lines[0]?.text, locks.get('next|1')?.updatedAt]).toEqual(['corrected', 1])
})

test('a corrected word is in the lyric that other devices show outside of the lock', async () => {
  const seg = segment(0, 40)
  locks.set('song|1', { segments: [seg] })
  setLyrics({ lines: seg.lines.map((one) => ({ ...one })) })
  setLockActive(seg)
  lvOpen('picture')
  await drawn()
  drag(part('.lv-line'), 0)
  const input = part<HTMLInputElement>('.lv-line-inp')
  input.value = 'corrected'
  input.dispatchEvent(new Event('input'))
  await expect.poll(() => _plCurLrcs.get('song|1')?.lrc).toContain('corrected')
})

test('the editor locks the lyric on screen, and says when there is none', async () => {
  lvOpen('picture')
  await drawn()
  expect(part('#lvEmpty').hidden).toBe(false)
  part('#lvDone').click()
  setLyrics({ lines: [line(0, 'a'), line(5, 'b')], title: 't' })
  lvOpen('picture')
  await drawn()
  expect([locks.get('song|1')?.segments.length, !!document.querySelector('.lv-seg.sel')]).toEqual([1, true])
})
