import { expect, test } from 'vitest'
import { startRows } from '../shell/settings/rows'
import { _ensureNightComp, nightGain, startNight } from './night'

const RATE = 48000

/** Level of a tone behind the compressor, dB. */
async function nightLevel(db: number) {
  const ctx = new OfflineAudioContext(1, 2 * RATE, RATE)
  const tone = new OscillatorNode(ctx, { frequency: 440 })
  const level = new GainNode(ctx, { gain: 10 ** (db / 20) })
  tone
    .connect(level)
    .connect(_ensureNightComp(ctx) as AudioNode)
    .connect(nightGain(ctx))
    .connect(ctx.destination)
  tone.start()
  const sound = (await ctx.startRendering()).getChannelData(0).subarray(RATE)
  return 20 * Math.log10(Math.max(...sound))
}

test('night mode holds loud passages down and leaves quiet ones; without it the sound is unchanged', async () => {
  startNight()
  startRows()
  for (const db of [-40, -3]) expect(await nightLevel(db)).toBeCloseTo(db, 1)
  document.getElementById('nightBtn')?.click()
  expect(document.getElementById('nightVal')?.textContent).toBe('开')
  expect(await nightLevel(-40)).toBeCloseTo(-40, 1)
  expect(await nightLevel(-3)).toBeLessThan(-7)
})
