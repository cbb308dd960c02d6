import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { part } from '../markup'
import { setStatus, startStatus, whenQuiet } from './status'

beforeEach(startStatus)

const long = '服务器的磁盘写不进去，可能已满。'.repeat(6)
const box = (id: string) => part(id).getBoundingClientRect()

test.for([
  ['a computer', 1280, 720, ['playerPanel', 'lyricsAllPanel']],
  ['a computer', 1280, 720, ['settingsPanel']],
  ['a phone on its side', 844, 390, ['playerPanel']],
] as const)('on %s %i × %i a message stands beside %j', async ([, w, h, open]) => {
  await page.viewport(w, h)
  setStatus(long)
  expect(box('#status').width).toBeGreaterThan(w / 2)
  for (const id of open) part(`#${id}`).classList.add('show')
  setStatus(long)
  expect(box('#status').width).toBeGreaterThan(240)
  for (const id of open) expect(box('#status').right).toBeLessThan(part(`#${id}`).offsetLeft)
})

test('on a phone it leaves the titles of panels free', async () => {
  await page.viewport(390, 844)
  part('#playerPanel').classList.add('show')
  setStatus('● 已恢复')
  expect(box('#status').top).toBe(18)
  await page.viewport(360, 640) // the list begins higher
  setStatus(long.slice(0, 50))
  expect(box('#status').bottom).toBeLessThan(box('#playerPanel').top)
  part('#settingsPanel').classList.add('show')
  setStatus('● 已恢复')
  expect(box('#status').top).toBeGreaterThan(500)
})

test('over the foot of panels a message has the whole width, also where one of them left room beside it', async () => {
  await page.viewport(912, 433)
  for (const id of ['settingsPanel', 'milkFxPanel']) part(`#${id}`).classList.add('show')
  setStatus(long)
  expect(part('#status').className).toBe('low')
  expect(box('#status').width).toBeGreaterThan(500)
  expect(part('#status').offsetLeft).toBe(456) // its middle
})

test('advice that waits for a free line is given one after the other', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const said = () => part('#status').textContent
  setStatus('● 已恢复')
  for (const say of [() => setStatus('a'), () => {}, () => setStatus('b')]) whenQuiet(say)
  const all = Array.from({ length: 4 }, () => {
    const now = said()
    vi.advanceTimersByTime(4000)
    return now
  })
  expect(all).toEqual(['● 已恢复', 'a', 'b', ''])
})
