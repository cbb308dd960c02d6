/*
 * Checks how a binding turns the music's values into a property's value, and how loosely written
 * numbers are read. The last column of the table is the expected result, with 3 as the property's
 * fixed value.
 */
import { expect, test } from 'vitest'
import { _bindVal, num } from './bindings'

/**
 * Band i holds i / 64, so an output range of 0 to 64 gives back the mean band index: 60 to 99 ends
 * at band 63, hence 61.5.
 */
const bands = Float32Array.from({ length: 64 }, (_, i) => i / 64)
const spec = { bass: 2, mid: 0.5, treble: 0.25, level: 0.2, gate: 0, bands, vars: {}, W: 1, H: 1 }
const vars = { kSeg: '12px', off: true }

test.each([
  ['a number stands for itself', 7, 7],
  ['a word is no binding', 'bass', 3],
  ['without a range out, nothing moves', { src: 'level' }, 3],
  ['what is too loud counts as loud', { src: 'bass', out: 9 }, 9],
  ['names are matched exactly', { src: 'Bass', out: [4, 9] }, 4],
  ['a range in', { src: 'mid', in: [0.25, 0.75], out: [0, 10] }, 5],
  ['a range without width', { src: 'mid', in: [0.4, 0.4], out: [0, 10] }, 1],
  ['a power', { src: 'mid', curve: 'pow', pow: 2, out: [0, 10] }, 2.5],
  ['soft ends', { src: 'treble', curve: 'smooth', out: [0, 10] }, 1.5625],
  ['the other way', { src: 'level', curve: 'inv', out: [10, 20] }, 18],
  ['bands, as far as there are any', { src: { band: [60, 99] }, out: [0, 64] }, 61.5],
  ['a band range the wrong way', { src: { band: [9, 3] }, out: [0, 64] }, 9],
  ['a variable', { src: { var: 'kSeg' }, in: [6, 16], out: [6, 16] }, 12],
  ['a variable that is no number', { src: { var: 'off' }, in: [6, 16], out: [6, 16] }, 6],
])('%s', (_, bind, value) => {
  expect(_bindVal(bind, { ...spec, vars }, 3)).toBeCloseTo(value)
})

test('numbers as people write them', () => {
  const values = [1, '2.5', null, '', true, 'x', {}, [4], undefined, '9'.repeat(1000)]
  // null and '' become 0, as Number() has it; objects, lists and overlong strings fall back to -1.
  expect(values.map((value) => num(value, -1))).toEqual([1, 2.5, 0, 0, 1, -1, -1, -1, -1, -1])
})
