import { event } from '../core/events'
import { hooks } from '../core/hooks'
import { _isAndroid } from '../core/platform/platform'
import { elementReplaced } from '../songs/events'
import { _specCfg } from '../spectrum/config'
import { ensureAudioCtx, newAnalyser, wakeAudioCtx } from './context'
import { _plAudioEl } from './element'
import { _eqChain } from './eq'
import { _applyVolume, _ensureMainGain, _rtTail } from './output'

//  element ► main gain ► equalisers ► analyser ► night compressor ► loudness ► volume ► speakers
//            (crossfade)                 └► taps
//
//   native ──(_plEnsureRealtime)──► linked ──(element replaced)──► native
//
// A link cannot be undone, so the way back always leads through a fresh element.

export interface RealtimeChain {
  ctx: AudioContext
  /** One for each element, for life. */
  src: MediaElementAudioSourceNode
  /** Measured here, and tapped: after the equalisers, before night mode, loudness and volume. */
  an: AnalyserNode
  norm: GainNode
  /** The crossfade's gain, 1 at rest. */
  main: GainNode
  night: DynamicsCompressorNode | null
  /** One value for each bin of `an`, filled by whoever reads it. */
  db: Float32Array<ArrayBuffer>
}
export let _rt: RealtimeChain | null = null
/** The browser has taken the current element into an audio graph. Only a fresh element clears this. */
export let _specLinked = false
/** Why the last chain was refused. */
export let _plRTAbort = ''

export const chainBuilt = event('chainBuilt')

/** Waits for the element's next "playing", at most once. */
let waiting: AbortController | null = null

/** True when there is a chain or it comes as soon as the element plays; false when it is refused. */
export function _plEnsureRealtime(): boolean {
  if (_isAndroid && document.hidden) return false
  if (_rt?.ctx.state === 'closed') wakeAudioCtx() // drops the chain with its context
  if (_rt) return true
  const el = _plAudioEl()
  // Linked before it really plays, an element may never give a signal.
  if (el.paused || el.readyState < el.HAVE_CURRENT_DATA) {
    if (!waiting) {
      waiting = new AbortController()
      el.addEventListener('playing', buildWhenPlaying, { signal: waiting.signal })
    }
    return true
  }
  try {
    return build(el)
  } catch (error) {
    console.error('[spec] 实时频谱链建立失败', error)
    _plRTAbort = String(error).slice(0, 80)
    return false
  }
}

function buildWhenPlaying() {
  stopWaiting()
  _plEnsureRealtime()
}
function stopWaiting() {
  waiting?.abort()
  waiting = null
}

function build(el: HTMLAudioElement): boolean {
  const ctx = ensureAudioCtx()
  // In a graph that stands still the element would fall silent at once.
  if (ctx.state !== 'running') return false
  // All that can fail comes before the link, which is for good.
  const an = newAnalyser(ctx, _specCfg.fftSize, _specCfg.analyserSmooth)
  const main = _ensureMainGain(ctx)
  const src = link(ctx, el)
  if (!src) return false
  try {
    // An interrupted crossfade may have left it near 0.
    if (!hooks.crossfadeActive?.()) {
      main.gain.cancelScheduledValues(0)
      main.gain.value = 1
    }
    _rt = { ctx, src, ...wire(ctx, src, main, an) }
  } catch (error) {
    src.connect(ctx.destination) // unmeasured, but heard
    throw error
  }
  _applyVolume()
  chainBuilt()
  return true
}

function link(ctx: AudioContext, el: HTMLAudioElement) {
  if (!_specLinked) {
    try {
      const src = ctx.createMediaElementSource(el)
      _specLinked = true
      _plRTAbort = ''
      return src
    } catch (error) {
      console.error('[spec]', error)
      _plRTAbort = `createSource: ${String(error).slice(0, 80)}`
      // "Already connected": then it is linked, whoever did it.
      _specLinked = (error as DOMException).name === 'InvalidStateError'
    }
  }
  _plRTAbort ||= 'source丢失'
  return null
}

function wire(ctx: AudioContext, src: AudioNode, main: GainNode, an: AnalyserNode) {
  _eqChain(src, an, main)
  const { nc, ng } = _rtTail(ctx, an)
  return { an, main, norm: ng, night: nc, db: new Float32Array(an.frequencyBinCount) }
}

/** Takes up a changed `fftSize` of `_specCfg` while the song plays on. Taps must take the new analyser. */
export function _plRebuildAnalyser() {
  if (!_rt) return
  const { ctx, src, an } = _rt
  try {
    const next = newAnalyser(ctx, _specCfg.fftSize, _specCfg.analyserSmooth)
    an.disconnect()
    Object.assign(_rt, wire(ctx, src, _ensureMainGain(ctx), next))
  } catch (error) {
    console.error('[spec] FFT 热切换失败', error)
  }
}

/** Sound really flows through the chain. */
export function _rtSoundAlive(): boolean {
  if (!_rt) return false
  const samples = new Float32Array(_rt.an.fftSize)
  _rt.an.getFloatTimeDomainData(samples)
  return samples.some((sample) => Math.abs(sample) > 0.002)
}

/** The song plays natively from here on: nothing of the chain stays, nor of one that was to come. */
export function dropChain() {
  stopWaiting()
  _rt?.src.disconnect()
  _rt?.an.disconnect()
  _rt = null
}

export function startChain() {
  elementReplaced.on(() => {
    dropChain()
    _specLinked = false
    _applyVolume()
  })
}
