import { expect, test, vi } from 'vitest'
import { makePace } from './pace'

/** Plays a page for some seconds: how many frames a second it draws hangs on what the scene gets. */
function watched(rate: (ease: number, figure: boolean) => number) {
  const figure = { show: vi.fn((on: boolean) => (shown = on)), refuse: vi.fn(), again: vi.fn() }
  let shown = true
  let now = 1000
  let ease = 1
  const pace = makePace(figure)
  const play = (seconds: number, how = rate) => {
    for (const end = now + seconds * 1000; now < end; now += 1000 / how(ease, shown)) ease = pace.step(now)
    return { ease, shown }
  }
  return { figure, pace, play, hide: (ms: number) => (now += ms) }
}

test('a scene that slows the page down gets less, until the next scene', () => {
  const { figure, pace, play } = watched((ease) => (ease < 0.3 ? 60 : 3))
  expect(play(20).ease).toBeLessThan(0.3)
  expect(figure.show).not.toHaveBeenCalledWith(false)
  pace.reset()
  expect(pace.step(0)).toBe(1)
})

test('a figure that slows it down is refused', () => {
  const { figure, play } = watched((_, shown) => (shown ? 3 : 60))
  play(15)
  expect(figure.refuse).toHaveBeenCalledOnce()
  expect(figure.again).toHaveBeenCalled()
})

test('on a page that is slow anyway, the scene gets everything back, and the figure stays', () => {
  const { figure, play } = watched(() => 4)
  play(5)
  expect(play(55)).toEqual({ ease: 1, shown: true })
  expect(figure.refuse).not.toHaveBeenCalled()
  expect(figure.again).not.toHaveBeenCalled()
  play(5, () => 60)
  expect(figure.again).toHaveBeenCalled()
})

test('a hidden page says nothing about the scene', () => {
  const { pace, play, hide } = watched(() => 5.5)
  for (let i = 0; i < 20; i++) {
    play(1)
    hide(60_000)
    pace.lookAnew()
  }
  expect(play(0.5).ease).toBe(1)
})
