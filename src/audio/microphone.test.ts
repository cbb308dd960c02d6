import { afterEach, expect, test, vi } from 'vitest'
import { analyser } from './context'
import {
  _micCbCount,
  _micRingChunks,
  _micRingSamples,
  _micRingSR,
  _pushMicChunk,
  micStream,
  startMicModeAsync,
  stopAudio,
} from './microphone'
import { toPcm } from './pcm'

afterEach(() => {
  stopAudio()
  vi.restoreAllMocks()
})

test('samples become 16-bit numbers', () => {
  expect([...toPcm(new Float32Array([-1, 1, 1.5, 0, -0.5]))]).toEqual([-32768, 32767, 32767, 0, -16384])
})

test('the microphone reaches the analyser and the ring, which keeps the last 15.5 s in whole blocks', async () => {
  const stream = await startMicModeAsync(true)
  const samples = new Float32Array(1024)
  // The browser's test microphone beeps once a second.
  const sounds = () => {
    analyser?.getFloatTimeDomainData(samples)
    return _micCbCount > 0 && samples.some(Boolean)
  }
  await expect.poll(sounds, { interval: 15 }).toBe(true)

  const cap = Math.floor(_micRingSR * 15.5)
  for (let i = 0; i < 20; i++) _pushMicChunk(new Int16Array(_micRingSR))
  expect(_micRingSamples).toBeGreaterThanOrEqual(cap)
  expect(_micRingSamples - (_micRingChunks[0]?.length ?? 0)).toBeLessThan(cap)

  stopAudio()
  expect(stream.getTracks().map(({ readyState }) => readyState)).toEqual(['ended'])
  expect(_micRingSamples).toBe(0)
})

test('a microphone that is allowed after it was switched off does not record', async () => {
  const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
  let allow = (_: MediaStream) => {}
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(
    new Promise((resolve) => {
      allow = resolve
    }),
  )
  const opening = startMicModeAsync(true)
  stopAudio()
  const stream = await ask({ audio: true })
  allow(stream)
  await expect(opening).rejects.toThrow()
  expect(micStream).toBeNull()
  expect(stream.getTracks()[0]?.readyState).toBe('ended')
})
