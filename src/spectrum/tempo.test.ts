import { beforeEach, expect, test } from 'vitest'
import { FFT_BINS, features, measured } from '../audio/features'
import { followTempo, resetTempo } from './tempo'

const START = 1000
const FRAME = 1 / 60

beforeEach(resetTempo)

/** Plays a kick drum of that tempo to the detectors, at an uneven pace like a real page's. */
function play(bpm: number, seconds: number, from = START, frame = FRAME) {
  const beat = 60 / bpm
  for (let i = 0; i < seconds / frame; i++) {
    const now = from + i * frame + (i % 3) * 0.002
    measured.bass = bpm ? 0.15 + 0.8 * Math.exp(-((now - START) % beat) * 14) : 0
    measured.sysFrame = new Float32Array(FFT_BINS).fill(measured.bass)
    followTempo(now)
  }
  return from + seconds
}

test.each([75, 90, 120, 128, 174])('finds %i beats a minute within five seconds', (bpm) => {
  const end = play(bpm, 5)
  // A lone drum may just as well be every other beat, or every half.
  const speed = [0.5, 1, 2].find((times) => Math.abs(features.bpm - bpm * times) < 2)
  if (!speed) throw new Error(`found ${features.bpm}`)
  expect(features.bpmSure).toBe(true)
  const beat = 60 / bpm / Math.max(1, speed)
  const late = (features.beatAt - START) % beat
  expect(Math.min(late, beat - late)).toBeLessThan(0.03)
  expect(end - features.beatAt).toBeLessThan(60 / features.bpm + 0.03)
})

test.each([24, 240])('finds it at %i frames a second, too', (rate) => {
  play(120, 8, START, 1 / rate)
  expect(features.bpm).toBeCloseTo(120, 0)
  expect(features.bpmSure).toBe(true)
})

test('a tempo ends with its music', () => {
  play(0, 8, play(120, 5))
  expect(features.bpm).toBe(0)
})

test('noise has no tempo to be sure of', () => {
  let seed = 1
  for (let i = 0; i < 20 * 60; i++) {
    measured.sysFrame = Float32Array.from({ length: FFT_BINS }, () => {
      seed = (seed * 16807) % 2147483647
      return seed / 2147483647
    })
    followTempo(START + i * FRAME)
  }
  expect(features.bpmSure).toBe(false)
  expect(features.beatAt).toBe(0)
})
