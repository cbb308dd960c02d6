import { beforeEach, expect, test } from 'vitest'
import { _bsFrame, _bsPline } from './band_pipeline'
import { _SPEC_DEFAULT, setSpec } from './config'

beforeEach(() => {
  setSpec(_SPEC_DEFAULT)
  Object.assign(_bsFrame, { runMax: 0.001, silent: true })
})

/** Decibels of `bins` bins: silence but for those given. */
const reading = (bins: number, loud: Record<number, number>) =>
  Object.assign(new Float32Array(bins).fill(Number.NEGATIVE_INFINITY), loud)
const bands = (db: ArrayLike<number>, noGate?: boolean) => Array.from(_bsPline(db, noGate))
const lit = (frame: number[]) => frame.flatMap((value, i) => (value > 0 ? [i] : []))

test.each([
  { bins: 512, bin: 0, expected: [0, 1, 2] },
  { bins: 512, bin: 1, expected: [3] },
  { bins: 512, bin: 500, expected: [63] },
  { bins: 256, bin: 255, expected: [63] },
  { bins: 2048, bin: 2047, expected: [63] },
])('bin $bin of $bins lights the bands $expected', ({ bins, bin, expected }) => {
  expect(lit(bands(reading(bins, { [bin]: -20 })))).toEqual(expected)
})

test('the gate opens at the higher level and closes below the lower one, whichever is which', () => {
  for (const [gateLow, gateHigh] of [[-65, -52] as const, [-52, -65] as const]) {
    setSpec({ gateLow, gateHigh })
    const passes = [-60, -50, -60, -70, -60].map((db) => lit(bands(reading(512, { 100: db }))).length > 0)
    expect(passes).toEqual([false, true, true, false, false])
  }
  expect(lit(bands(reading(512, { 100: -80 }), true))).not.toEqual([])
})

test('the loudest band is full, others follow gamma and tilt, and the reference fades slowly', () => {
  // Band 32 reads the bins 128 to 135.
  const loud = Object.fromEntries(Array.from({ length: 8 }, (_, i) => [128 + i, -20]))
  const half = Object.fromEntries(
    Array.from({ length: 8 }, (_, i) => [128 + i, -20 + 20 * Math.log10(0.5 ** (1 / 0.6))]),
  )
  expect(bands(reading(512, loud))[32]).toBe(1)
  expect(_bsFrame.runMax).toBeCloseTo(0.1, 5)
  setSpec({ runDecay: 1 })
  expect(bands(reading(512, half))[32]).toBeCloseTo(0.825, 4)
  setSpec({ runDecay: 0.9 })
  bands(reading(512, half))
  expect(_bsFrame.runMax).toBeCloseTo(0.09, 5)
})
