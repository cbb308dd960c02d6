/*
 * Feeds the frame-rate check a made-up clock that runs on from test to test, so minutes of drawing
 * take no real time.
 */
import { expect, test } from 'vitest'
import { lookAnew, tooSlow } from './pace'

let clock = 0
/** Draws for that many seconds; tells after how many the layer was given up. */
function draws(rate: number, seconds: number) {
  const start = clock
  for (; clock < start + seconds * 1000; clock += 1000 / rate)
    if (tooSlow(clock)) return (clock - start) / 1000
  return null
}

test.each([0.2, 1, 5])('WebGL with %d frames a second is given up', (rate) => {
  lookAnew()
  const seconds = draws(rate, 60)
  expect(seconds).toBeGreaterThan(5)
  // Each of the two looks may end one frame late.
  expect(seconds).toBeLessThan(6 + 2 / rate)
})

test('a fast one is kept: one busy moment is forgiven, and no pause counts', () => {
  lookAnew()
  expect(draws(60, 20)).toBeNull()
  // A look fails only with over 2.4 of these slow seconds in it, so two cannot.
  expect(draws(5, 3)).toBeNull()
  expect(draws(60, 10)).toBeNull()
  for (let i = 0; i < 5; i++) {
    clock += 60_000
    lookAnew()
    expect(draws(60, 1)).toBeNull()
  }
})
