import { expect, test } from 'vitest'
import { tooSlow } from './pace'

let clock = 0
/** Draws for that many seconds; tells after how many the layer was given up. */
function draws(rate: number, seconds: number) {
  clock += 10_000
  const start = clock
  for (; clock < start + seconds * 1000; clock += 1000 / rate)
    if (tooSlow(clock)) return (clock - start) / 1000
  return null
}

test('WebGL without a graphics processor is given up, one busy moment is forgiven', () => {
  expect(draws(60, 20)).toBeNull()
  expect(draws(5, 4)).toBeNull()
  expect(draws(60, 10)).toBeNull()
  const seconds = draws(5, 20)
  expect(seconds).toBeGreaterThan(5)
  expect(seconds).toBeLessThan(8)
})
