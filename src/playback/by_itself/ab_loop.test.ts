import { beforeAll, beforeEach, expect, test } from 'vitest'
import { tone } from '../../../test/tone'
import { playerAudio, startElement } from '../../audio/element'
import { startStatus } from '../../core/status/status'
import { listChanged } from '../../songs/events'
import { setItems } from '../../songs/list'
import { startElementEvents } from '../next/element_events'
import { _plPlay } from '../play'
import { songTime } from '../position'
import {
  _abLoopSet,
  abA,
  abActive,
  abB,
  abClear,
  abHook,
  abNudgeA,
  abSetA,
  abSetB,
  startAbLoop,
} from './ab_loop'

const song = (name: string, seconds = 60) => {
  const file = tone(name, seconds)
  return { name, file, url: URL.createObjectURL(file) }
}

/** An element at that second of a song that is 6 s long. */
let at = 0
const six = { duration: 6, paused: true } as HTMLMediaElement
Object.defineProperty(six, 'currentTime', { get: () => at })

beforeAll(() => {
  startElementEvents()
  startAbLoop()
})
beforeEach(() => {
  startStatus()
  startElement()
  abHook._el(null)
  abClear()
})

test('points keep their distance, and stay before the end', () => {
  abHook._el(six)
  at = 1.04
  expect(abSetA()).toBe(true)
  at = 1.1
  expect([abSetB(), abA, abB]).toEqual([false, 1, null])
  at = 1.2
  expect([abSetB(), abA, abB]).toEqual([true, 1, 1.2])
  abNudgeA(0.1)
  expect(abA).toBe(1)
  at = 9
  abSetB()
  expect(abB).toBe(5.9)
  at = 5.8
  abSetA()
  expect([abA, abB]).toEqual([5.8, null])
  abClear()
  expect([abSetB(), abA, abB]).toEqual([true, 0, 5.8])
})

test('the stretch repeats, also at the end of the song; another song ends it, a new order of the list does not', async () => {
  const [a, b] = [song('a', 4), song('b')]
  setItems([a, b], 0)
  _plPlay(0, { at: 3.6 })
  await expect.poll(songTime).toBeGreaterThan(3.6)
  const first = playerAudio
  abHook.set(3.4, 3.9)
  await expect.poll(() => abHook.get().loops).toBeGreaterThan(2)
  // Two elements take turns: a seek would leave a hole each time.
  await expect.poll(() => playerAudio !== first && first.paused).toBe(true)
  expect(songTime()).toBeGreaterThan(3.3)
  setItems([b, a], 1)
  listChanged()
  expect(abActive()).toBe(true)
  _plPlay(0)
  await expect.poll(abActive).toBe(false)
})

test('one button sets A, then B, then ends the loop', () => {
  const state = () => Object.values(window.__zvABLoop.state())
  _abLoopSet(2)
  _abLoopSet(2.5)
  expect(state()).toEqual([2, 0])
  _abLoopSet(3)
  expect([...state(), abActive()]).toEqual([2, 3, true])
  _abLoopSet(4)
  expect(state()).toEqual([0, 0])
})
