import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tone } from '../../test/tone'
import { pageHidden, pageShown } from '../core/page_life'
import { detect } from '../platform/record'

// The platform is a constant of the modules: it must be known before they load. On computers songs never play natively.
window.ZV_PLATFORM = detect({
  userAgent: 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)',
  maxTouchPoints: 5,
})
const chain = await import('../audio/chain')
const context = await import('../audio/context')
const element = await import('../audio/element')
const { _plEnsureRealtime, _plFreshAudioCtx, dropChain, startLink } = await import('../audio/link')
const output = await import('../audio/output')
const mode = await import('../audio/spectrum_mode')
const { startBackground } = await import('../playback/going_on/background')
const { _plPause, startFades } = await import('../playback/fades')
const { setItems } = await import('../songs/list')
const { _specCfg, setSpec } = await import('./config')
const { _plSpectrumOff, _plSpectrumOn, _plToggleSpecSrc, _plToggleSpectrum } = await import('./switch')

startLink()
startBackground()
startFades()
const url = URL.createObjectURL(tone('A', 30))

beforeEach(async () => {
  element.startElement()
  output._setVolume(0.5, false)
  mode.setSpecSrc('decode')
  element.playerAudio.src = url
  await element.playerAudio.play()
})
afterEach(() => {
  element.playerAudio.pause()
  context._plCloseAudioCtx()
  vi.restoreAllMocks()
})

function hide(hidden: boolean) {
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(hidden)
  if (hidden) pageHidden()
  else pageShown()
}
async function linked() {
  await expect.poll(() => _plEnsureRealtime() && chain._rtSoundAlive()).toBe(true)
  expect(element.playerAudio.volume).toBe(1)
  await expect.poll(() => output._volGain?.gain.value).toBeCloseTo(0.5)
}
/** The song plays on from where it was. */
async function goesOn() {
  const { currentTime } = element.playerAudio
  await expect.poll(() => element.playerAudio.currentTime).toBeGreaterThan(currentTime + 0.2)
}
async function native() {
  expect(chain._rt).toBeNull()
  expect(element.playerAudio.volume).toBe(0.5)
  await goesOn()
}

test('a hidden page keeps playing in the decode source, though a visual had linked the song', async () => {
  await linked()
  hide(true)
  expect(context.audioCtx).toBeNull()
  await native()
  hide(false)
  await linked()
})

test('a context that the platform closed takes neither the song nor the next chain along', async () => {
  await linked()
  await context.audioCtx?.close()
  context.ensureAudioCtx()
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
  expect(mode._spectrumOn).toBe(true)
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
  expect(chain._rt?.db).toHaveLength(2048)
  await linked()
  setSpec({ fftSize })
})

test('the source switches there and back while the song plays on', async () => {
  await _plToggleSpecSrc()
  expect(mode._specSrc).toBe('rt')
  await linked()
  hide(true)
  expect(chain._rt).not.toBeNull()
  await goesOn()
  hide(false)
  await _plToggleSpecSrc()
  expect([mode._specSrc, context.audioCtx]).toEqual(['decode', null])
  await native()
})

test("the wave comes on with the live source, for a song of the user's own too, unless they closed it", async () => {
  setItems([{ name: 'own', url }], 0)
  for (const last of ['closed', 'not closed', 'asked for in vain']) {
    mode.setSpectrumOn(false)
    mode.setAutoSpecClosed(last !== 'not closed')
    if (last === 'asked for in vain') _plToggleSpectrum()
    await _plToggleSpecSrc()
    expect([mode._specSrc, mode._spectrumOn], last).toEqual(['rt', last !== 'closed'])
    await _plToggleSpecSrc()
    expect([mode._specSrc, mode._spectrumOn]).toEqual(['decode', false])
  }
  setItems([], -1)
})

test('a second click on the source switch wins over the first, which still tries', async () => {
  // The link is refused for as long as the context does not run.
  const state = vi.spyOn(AudioContext.prototype, 'state', 'get')
  state.mockReturnValueOnce('running').mockReturnValueOnce('running').mockReturnValueOnce('running')
  state.mockReturnValue('suspended')
  const first = _plToggleSpecSrc()
  await expect.poll(() => mode._specSrc).toBe('rt')
  await _plToggleSpecSrc()
  state.mockRestore()
  await first
  expect(mode._specSrc).toBe('decode')
  await native()
})

test('a pause closes the output, and the next start opens it to the volume of that moment', async () => {
  await linked()
  _plPause()
  await expect.poll(() => element.playerAudio.paused).toBe(true)
  await expect.poll(() => output._volGain?.gain.value).toBeLessThan(0.001)
  await element.playerAudio.play()
  output._setVolume(0.25, false) // in the middle of the fade
  await expect.poll(() => output._volGain?.gain.value).toBeCloseTo(0.25, 3)
})
