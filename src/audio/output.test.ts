import { expect, test } from 'vitest'
import { newAnalyser } from './context'
import { startElement } from './element'
import { _rtTail, _setVolume, _zvVolume, FADE_IN, glide, QUICK, startOutput } from './output'

const RATE = 48000
const dB = (value: number) => 20 * Math.log10(value)

test('no fade clicks, also when it comes in the middle of another one', async () => {
  const ctx = new OfflineAudioContext(1, 1.6 * RATE, RATE)
  const gain = new GainNode(ctx)
  const tone = new ConstantSourceNode(ctx) // any step of the gain is a step of the output
  tone.connect(gain).connect(ctx.destination)
  tone.start()
  // A switch out and in, muted while it rises, loud again while it falls, another switch.
  const steps: [number, number, number][] = [
    [0.1, 0, QUICK],
    [0.4, 1, FADE_IN],
    [0.45, 0, QUICK],
    [0.5, 1, QUICK],
    [1, 0, QUICK],
  ]
  for (const [at, to, seconds] of steps)
    void ctx.suspend(at).then(() => {
      glide(gain, to, seconds)
      return ctx.resume()
    })
  const out = (await ctx.startRendering()).getChannelData(0)
  let click = 0
  for (let i = 1; i < out.length; i++)
    click = Math.max(click, Math.abs((out[i] as number) - (out[i - 1] as number)))
  expect(dB(click)).toBeLessThan(-60)
  // The song is changed 185 ms after its fade-out began: what is cut off then would click too.
  expect(dB(out[Math.ceil(1.185 * RATE)] as number)).toBeLessThan(-60)
  expect(out[0.99 * RATE]).toBeCloseTo(1, 3)
})

test('the tail passes the sound once, however often it is wired', async () => {
  const ctx = new OfflineAudioContext(1, RATE / 2, RATE)
  const tone = new OscillatorNode(ctx)
  const an = newAnalyser(ctx)
  tone.connect(an)
  tone.start()
  for (let i = 0; i < 3; i++) _rtTail(ctx, an)
  const out = (await ctx.startRendering()).getChannelData(0)
  expect(Math.abs(dB(Math.max(...out.slice(RATE / 4))))).toBeLessThan(0.1)
})

test.for([
  ['0.35', 0.35],
  ['7', 1],
  ['laut', 1],
  [null, 1],
])('a stored volume of %s starts the player at %d', ([text, volume]) => {
  localStorage.clear()
  if (text !== null) localStorage.setItem('zv_volume', String(text))
  startElement()
  startOutput()
  expect(_zvVolume).toBe(volume)
  _setVolume(Number.NaN, true)
  expect(_zvVolume).toBe(volume)
})
