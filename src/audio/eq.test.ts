import { beforeEach, expect, test } from 'vitest'
import { pageLeft } from '../core/page_life'
import { storeJson } from '../core/store'
import {
  _applyEqPreset,
  _EQ_BANDS,
  _eqApplyCustom,
  _eqChain,
  _eqCustom,
  _eqGains,
  _eqMineApply,
  _eqMineNames,
  _eqMinePut,
  _eqPreDb,
  _eqPreset,
  _eqSetBand,
  _eqSetBypass,
  _eqSetPre,
  _eqSetPreAuto,
  startEq,
} from './eq'
import { _PEQ_FREQS, _peqBands, _peqReset, _peqSet, startPeq } from './peq'

beforeEach(() => {
  localStorage.clear()
  startEq()
  startPeq()
})

const RATE = 48000

/** How much louder a tone is behind the equalisers than before them, dB. */
async function gainAt(frequency: number, wirings = 1) {
  const ctx = new OfflineAudioContext(1, RATE, RATE)
  const tone = new AudioBufferSourceNode(ctx, { buffer: new AudioBuffer({ length: RATE, sampleRate: RATE }) })
  const wave = Float32Array.from({ length: RATE }, (_, i) => Math.sin((i * 2 * Math.PI * frequency) / RATE))
  tone.buffer?.copyToChannel(wave, 0)
  const via = new GainNode(ctx)
  for (let i = 0; i < wirings; i++) _eqChain(tone, ctx.destination, via)
  tone.start()
  const sound = (await ctx.startRendering()).getChannelData(0).subarray(RATE / 2)
  const power = sound.reduce((sum, sample) => sum + sample * sample, 0) / sound.length
  return 10 * Math.log10(power / 0.5)
}

test('flat curves leave the sound as it is', async () => {
  for (const frequency of [31, 440, 16000]) expect(Math.abs(await gainAt(frequency))).toBeLessThan(0.1)
})

test('each band has its gain at its centre, the shelves beyond theirs, and wiring again adds nothing', async () => {
  for (const [i, centre] of _EQ_BANDS.entries()) {
    _applyEqPreset('off')
    _eqSetBand(i, 6)
    const frequency = i === 0 ? 5 : i === 9 ? 23000 : centre
    expect(Math.abs((await gainAt(frequency, 2)) - 6), `${centre} Hz`).toBeLessThan(0.5)
  }
})

test('a parametric band acts at its own frequency; bypass silences both equalisers, not their settings', async () => {
  _peqSet(2, { f: 1500, q: 4, g: -9 })
  _eqSetBand(8, 5)
  _eqSetPre(-3)
  expect(await gainAt(1500)).toBeCloseTo(-12, 0)
  _eqSetBypass(true)
  for (const frequency of [1500, 8000]) expect(Math.abs(await gainAt(frequency))).toBeLessThan(0.1)
  _eqSetBypass(false)
  expect(await gainAt(1500)).toBeCloseTo(-12, 0)
})

/** The loudest sound above 4 kHz that `change` adds to a tone of 440 Hz, dB below the tone. */
async function clickOf(change: () => void) {
  const ctx = new OfflineAudioContext(1, RATE, RATE)
  const tone = new OscillatorNode(ctx, { frequency: 440 })
  const high = Array.from(
    { length: 4 },
    () => new BiquadFilterNode(ctx, { type: 'highpass', frequency: 4000 }),
  )
  high.reduce((from, to) => from.connect(to) as BiquadFilterNode).connect(ctx.destination)
  _eqChain(tone, high[0] as AudioNode)
  tone.start()
  void ctx.suspend(0.5).then(() => {
    change()
    void ctx.resume()
  })
  const sound = (await ctx.startRendering()).getChannelData(0).subarray(RATE * 0.49)
  return 20 * Math.log10(Math.max(...sound.map(Math.abs)))
}

test('no change clicks while a song plays', async () => {
  const changes = {
    preset: () => _applyEqPreset('edm'),
    bypass: () => _eqSetBypass(true),
    preamp: () => _eqSetPre(-12),
    'parametric band': () => _peqSet(1, { f: 500, q: 4, g: 12 }),
    'its place': () => _peqSet(1, { f: 5000, q: 0.3 }),
  }
  for (const [name, change] of Object.entries(changes)) expect(await clickOf(change), name).toBeLessThan(-50)
})

test('the automatic preamp makes room for the highest boost of both equalisers', async () => {
  _applyEqPreset('bass')
  _eqSetPreAuto(true)
  expect(_eqPreDb()).toBe(-9)
  _peqSet(0, { g: 12 })
  expect(_eqPreDb()).toBe(-12)
  _eqSetPre(-3.4)
  expect(_eqPreDb()).toBe(-3)
})

test('a changed band keeps what was heard of the others', () => {
  _applyEqPreset('rock')
  expect(_eqSetBand(5, 1.3)).toBe(true)
  expect(_eqGains()).toEqual([4, 5, 3, 1, -1, 1.5, 0, 2, 4, 4])
  expect(_eqSetBand(5, Number.NaN)).toBe(false)
  expect(_applyEqPreset('constructor')).toBe(false)
  startEq()
  expect([_eqPreset, _eqCustom[5]]).toEqual(['custom', 1.5])
})

test('curves of older versions, damaged ones and too few bands', () => {
  storeJson('zv_eq_custom', [1, 2, 3, 4, 5])
  startEq()
  _eqApplyCustom()
  expect(_eqGains()).toEqual([1, 1, 2, 2, 3, 3, 4, 4, 5, 5])
  storeJson('zv_peq_v1', [{ q: 2 }, null, 'x', { q: 2 }, { f: 99999, g: 0.3, q: 0.34 }])
  startPeq()
  expect(_peqBands.map((band) => Object.values(band))).toEqual([
    [60, 2, 0],
    [230, 1, 0],
    [910, 1, 0],
    [3600, 2, 0],
    [20000, 0.3, 0.5],
  ])
  storeJson('zv_peq_v1', [{ g: 3 }])
  startPeq()
  expect(_peqBands.map(({ f, g }) => [f, g])).toEqual(_PEQ_FREQS.map((f) => [f, 0]))
})

test('the user has at most 20 curves, under any name', () => {
  for (let i = 0; i < 21; i++) _eqMinePut(`曲线${i}`, [i / 2])
  expect(_eqMineNames()).toHaveLength(20)
  expect(_eqMineNames()).toContain('曲线20')
  _eqMinePut('__proto__', [7])
  expect(_eqMineApply('__proto__')).toBe(true)
  expect(_eqGains()[0]).toBe(7)
  startEq()
  expect(_eqMineNames()).toContain('__proto__')
})

test('saving a curve keeps the one that another tab has saved meanwhile', () => {
  storeJson('zv_eq_mine_v1', { 别处: { g: [3], ts: 1 } })
  dispatchEvent(new StorageEvent('storage', { key: 'zv_eq_mine_v1' }))
  _eqMinePut('这里', [1])
  startEq()
  expect(_eqMineNames()).toEqual(['这里', '别处'])
})

test('parametric bands that were just moved are stored when the page is left', () => {
  _peqReset()
  _peqSet(1, { g: 4 })
  pageLeft()
  startPeq()
  expect(_peqBands[1]?.g).toBe(4)
})
