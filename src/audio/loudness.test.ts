import { assert, beforeEach, expect, test, vi } from 'vitest'
import { startRows } from '../shell/settings/rows'
import { elementReplaced } from '../songs/events'
import { setItems } from '../songs/list'
import { _rt } from './chain'
import { ensureAudioCtx } from './context'
import { startElement } from './element'
import { _plEnsureRealtime, startLink } from './link'
import { startLoudness } from './loudness'

beforeEach(() => localStorage.clear())

const RATE = 48000

test('the gain for a level stays within 6 dB', () => {
  startLoudness()
  const gains = [0.06, 0.24, 0.1, 0.0025, 0.002, Number.NaN].map(window.__zvNorm.calc)
  expect(gains).toEqual([2, 0.5, 1.2, 2, 1, 1])
})

/** Half a minute of a tone as a file: one that began anew would leave holes, and count as quieter. */
function toneUrl(amplitude: number) {
  const length = 30 * RATE
  const bytes = new DataView(new ArrayBuffer(44 + 2 * length))
  const head = [0x46464952, 36 + 2 * length, 0x45564157, 0x20746d66, 16, 0x10001, RATE, 2 * RATE, 0x100002]
  for (const [i, value] of [...head, 0x61746164, 2 * length].entries()) bytes.setUint32(i * 4, value, true)
  for (let i = 0; i < length; i++)
    bytes.setInt16(44 + i * 2, amplitude * 32767 * Math.sin((i * 2 * Math.PI * 480) / RATE), true)
  return URL.createObjectURL(new Blob([bytes], { type: 'audio/wav' }))
}

async function play(amplitude = 0.34) {
  startElement()
  const el = document.getElementById('playerAudio') as HTMLAudioElement
  elementReplaced(el)
  el.src = toneUrl(amplitude)
  await el.play()
  await ensureAudioCtx().resume()
  expect(_plEnsureRealtime()).toBe(true)
  const linked = ensureAudioCtx().currentTime
  const samples = new Float32Array(1024)
  const peak = () => {
    _rt?.an.getFloatTimeDomainData(samples)
    return Math.max(...samples)
  }
  await expect.poll(peak).toBeGreaterThan(amplitude * 0.9)
  await expect.poll(() => ensureAudioCtx().currentTime).toBeGreaterThan(linked + 1) // long enough to be measured
}

test('a song is measured once, and keeps its gain in a new chain', async () => {
  startLink()
  setItems([{ name: '歌', size: 1 }], 0)
  startLoudness()
  startRows()
  window.__zvNorm.set(true)
  await play()
  await expect.poll(window.__zvNorm.cache).toEqual({ '歌|1': 0.5 })
  expect(document.getElementById('normVal')?.textContent).toBe('开')

  elementReplaced(document.getElementById('playerAudio') as HTMLAudioElement)
  document.getElementById('playerAudio')?.replaceWith(document.createElement('audio'))
  const fresh = document.querySelector('audio') as HTMLAudioElement
  fresh.id = 'playerAudio'
  ensureAudioCtx().close()
  await play()
  expect(window.__zvNorm.gain()).toBe(0.5)
  // In the middle of a song a gain that jumps would click.
  const node = _rt?.norm
  assert(node)
  const glides = vi.spyOn(node.gain, 'setTargetAtTime')
  for (const gain of [1, 0.5]) {
    document.getElementById('normBtn')?.click()
    expect(glides).toHaveBeenLastCalledWith(gain, expect.anything(), expect.anything())
    await expect.poll(window.__zvNorm.gain).toBeCloseTo(gain)
  }
  window.__zvNorm.set(false)
  expect(window.__zvNorm.gain()).toBe(1)
})

test('a boost sinks when a later passage would clip, and stays lower for the song', async () => {
  localStorage.setItem('zv_norm_gain', '{"歌|1":2}')
  localStorage.setItem('zv_norm_way', '2')
  startLoudness()
  window.__zvNorm.set(true)
  startLink()
  setItems([{ name: '歌', size: 1 }], 0)
  await play(0.8)
  // 1.25, or a little less: a busy machine breaks the tone, and its edges are louder.
  await expect.poll(() => window.__zvNorm.cache()['歌|1']).toBeCloseTo(1.25, 0)
  await expect.poll(window.__zvNorm.gain).toBeLessThan(1.26)
  localStorage.removeItem('zv_norm_way')
  startLoudness()
  expect(window.__zvNorm.cache()).toEqual({})
})
