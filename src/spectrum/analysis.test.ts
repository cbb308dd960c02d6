import { beforeEach, expect, test } from 'vitest'
import { FFT_BINS, features, measured, setFrame, setSource } from '../audio/features'
import { update } from './analysis'
import { _SPEC_DEFAULT, setSpec } from './config'

beforeEach(() => {
  setSpec(_SPEC_DEFAULT)
  setSource('player')
  features.spec.fill(0)
  measured.gate = 0
})

const loud = new Float32Array(FFT_BINS).fill(0.8)
function run(frame: Float32Array | null, seconds: number, rate: number) {
  setFrame(frame)
  for (let i = 0; i < Math.round(seconds * rate); i++) update(1 / rate)
}

test('the picture rises and falls as fast at 30 frames a second as at 60', () => {
  run(loud, 0.1, 60)
  const smooth = features.spec[3] as number
  features.spec.fill(0)
  run(loud, 0.1, 30)
  expect(features.spec[3]).toBeCloseTo(smooth, 5)
  expect(smooth).toBeGreaterThan(0.7)
})

test('silence closes the gate and keeps it closed', () => {
  run(loud, 0.5, 60)
  expect(features.gate).toBeGreaterThan(0.05)
  run(null, 8, 60)
  expect(features.gate).toBeLessThan(0.001)
  expect(features.level).toBeLessThan(0.001)
})

test('a microphone is answered faster', () => {
  run(loud, 1 / 60, 60)
  const player = features.spec[0] as number
  features.spec.fill(0)
  setSource('mic')
  run(loud, 1 / 60, 60)
  expect(player).toBeCloseTo(0.8 * 0.58, 5)
  expect(features.spec[0]).toBeCloseTo(0.8 * 0.9, 5)
})
