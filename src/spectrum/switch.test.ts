import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tone } from '../../test/tone'
import { _rt, _rtSoundAlive } from '../audio/chain'
import { _plCloseAudioCtx, audioCtx, ensureAudioCtx } from '../audio/context'
import { playerAudio, startElement } from '../audio/element'
import { _plEnsureRealtime, _plFreshAudioCtx, dropChain, startLink } from '../audio/link'
import { _setVolume, _volGain } from '../audio/output'
import { _specSrc, _spectrumOn, setAutoSpecClosed, setSpecSrc, setSpectrumOn } from '../audio/spectrum_mode'
import { pageHidden, pageShown } from '../core/page_life'
import { startBackground } from '../playback/background'
import { _plPause, startFades } from '../playback/fades'
import { setItems } from '../songs/list'
import { _specCfg, setSpec } from './config'
import { _plSpectrumOff, _plSpectrumOn, _plToggleSpecSrc } from './switch'

startLink()
startBackground()
startFades()
const url = URL.createObjectURL(tone('A', 30))

beforeEach(async () => {
  startElement()
  _setVolume(0.5, false)
  setSpecSrc('decode')
  playerAudio.src = url
  await playerAudio.play()
})
afterEach(() => {
  playerAudio.pause()
  _plCloseAudioCtx()
  vi.restoreAllMocks()
})

function hide(hidden: boolean) {
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(hidden)
  if (hidden) pageHidden()
  else pageShown()
}
async function linked() {
  await expect.poll(() => _plEnsureRealtime() && _rtSoundAlive()).toBe(true)
  expect(playerAudio.volume).toBe(1)
  await expect.poll(() => _volGain?.gain.value).toBeCloseTo(0.5)
}
/** The song plays on from where it was. */
async function goesOn() {
  const { currentTime } = playerAudio
  await expect.poll(() => playerAudio.currentTime).toBeGreaterThan(currentTime + 0.2)
}
async function native() {
  expect(_rt).toBeNull()
  expect(playerAudio.volume).toBe(0.5)
  await goesOn()
}

test('a hidden page keeps playing in the decode source, though a visual had linked the song', async () => {
  await linked()
  hide(true)
  expect(audioCtx).toBeNull()
  await native()
  hide(false)
  await linked()
})

test('a context that the platform closed takes neither the song nor the next chain along', async () => {
  await linked()
  await audioCtx?.close()
  ensureAudioCtx()
  await native()
  await linked()
})

test('an element whose chain is gone is replaced, since no other context would take it', async () => {
  await linked()
  dropChain()
  expect(_plEnsureRealtime()).toBe(false)
  _plFreshAudioCtx()
  await linked()
})

test('music plays and the wave switches where no context can be had', async () => {
  vi.stubGlobal('AudioContext', undefined)
  _plSpectrumOn()
  expect(_spectrumOn).toBe(true)
  hide(true)
  hide(false)
  await native()
  vi.unstubAllGlobals()
  _plSpectrumOff()
})

test('another analysis size changes the bins, not the sound', async () => {
  await linked()
  const { fftSize } = _specCfg
  setSpec({ fftSize: 4096 })
  expect(_rt?.db).toHaveLength(2048)
  await linked()
  setSpec({ fftSize })
})

test('the source switches there and back while the song plays on', async () => {
  await _plToggleSpecSrc()
  expect(_specSrc).toBe('rt')
  await linked()
  hide(true)
  expect(_rt).not.toBeNull()
  await goesOn()
  hide(false)
  await _plToggleSpecSrc()
  expect([_specSrc, audioCtx]).toEqual(['decode', null])
  await native()
})

test("the wave comes on with the live source, for a song of the user's own too, unless they closed it", async () => {
  setItems([{ name: 'own', url }], 0)
  for (const closed of [true, false]) {
    setSpectrumOn(false)
    setAutoSpecClosed(closed)
    await _plToggleSpecSrc()
    expect([_specSrc, _spectrumOn]).toEqual(['rt', !closed])
    await _plToggleSpecSrc()
    expect([_specSrc, _spectrumOn]).toEqual(['decode', false])
  }
  setItems([], -1)
})

test('a second click on the source switch wins over the first, which still tries', async () => {
  // The link is refused for as long as the context does not run.
  const state = vi.spyOn(AudioContext.prototype, 'state', 'get')
  state.mockReturnValueOnce('running').mockReturnValueOnce('running').mockReturnValueOnce('running')
  state.mockReturnValue('suspended')
  const first = _plToggleSpecSrc()
  await expect.poll(() => _specSrc).toBe('rt')
  await _plToggleSpecSrc()
  state.mockRestore()
  await first
  expect(_specSrc).toBe('decode')
  await native()
})

test('a pause closes the output, and the next start opens it to the volume of that moment', async () => {
  await linked()
  _plPause()
  await expect.poll(() => playerAudio.paused).toBe(true)
  await expect.poll(() => _volGain?.gain.value).toBeLessThan(0.001)
  await playerAudio.play()
  _setVolume(0.25, false) // in the middle of the fade
  await expect.poll(() => _volGain?.gain.value).toBeCloseTo(0.25, 3)
})
