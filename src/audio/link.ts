import { hooks } from '../core/hooks'
import { _isAndroid, isComputer } from '../core/platform/platform'
import { elementReplaced } from '../songs/events'
import { _rt, type RealtimeChain, setChain } from './chain'
import {
  _plCloseAudioCtx,
  contextGone,
  ctxResumed,
  ensureAudioCtx,
  newAnalyser,
  wakeAudioCtx,
} from './context'
import { _plRebuildAudioEl, dropOthers, elementTookOver, layReady, playerAudio } from './element'
import { _eqChain } from './eq'
import { _applyVolume, _ensureMainGain, _rtTail, _zvFadeArmIn } from './output'

declare module '../core/hooks' {
  interface Hooks {
    /** Two songs are being mixed: the chain's main gain is the mix's. */
    crossfadeActive(): boolean
  }
}

// Takes the player's element into the chain:
//
//   native ──(_plEnsureRealtime)──► linked ──(element replaced)──► native
//
// A link cannot be undone, so the way back always leads through a fresh element.

/** The browser has taken the current element into an audio graph. Only a fresh element clears this. */
export let _specLinked = false
/** Why the last chain was refused. */
export let _plRTAbort = ''

/** Waits for the element's next "playing", at most once. */
let waiting: AbortController | null = null

/** True when there is a chain or it comes as soon as the element plays; false when it is refused. */
export function _plEnsureRealtime(): boolean {
  if (_isAndroid && document.hidden) return false
  if (_rt?.ctx.state === 'closed') wakeAudioCtx() // drops the chain with its context
  if (_rt) return true
  const el = playerAudio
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
  if (ctx.state !== 'running' && !mayWait(el)) return false
  // All that can fail comes before the link, which is for good.
  const an = newAnalyser(ctx, fftSize, smoothing)
  const main = _ensureMainGain(ctx)
  const src = link(ctx, el)
  if (!src) return false
  try {
    // An interrupted crossfade may have left it near 0.
    if (!hooks.crossfadeActive?.()) {
      main.gain.cancelScheduledValues(0)
      main.gain.value = 1
    }
    setChain(wire(ctx, src, an))
  } catch (error) {
    src.connect(ctx.destination) // unmeasured, but heard
    throw error
  }
  // Its clock still counts the native way's delay, and would tell of its end 0.15 s late. A seek sets it
  // right, and is not heard yet.
  const { currentTime, volume } = el
  if (isComputer && volume < 0.01) {
    _zvFadeArmIn() // until it is there
    el.currentTime = currentTime
  }
  _applyVolume()
  return true
}

/** The browser once refused to let the graph run. */
let refused = false

/** A song that is not heard yet can wait for the graph, which takes a moment to start: linked later, it would click. */
function mayWait(el: HTMLAudioElement) {
  if (!isComputer || refused || el.volume > 0.01) return false
  void ctxResumed().then((runs) => {
    refused = !runs
    if (refused && el === playerAudio) _plRebuildAudioEl()
  })
  return true
}

/** One for each element, for life, and so for one context: with that the elements are given up. */
const sources = new WeakMap<HTMLAudioElement, MediaElementAudioSourceNode>()

export function sourceNode(ctx: AudioContext, el: HTMLAudioElement) {
  let src = sources.get(el)
  if (!src) {
    src = ctx.createMediaElementSource(el)
    sources.set(el, src)
  }
  return src
}

/** Lays the song ready that comes next: where the player's sound goes through the chain, its own does too. */
export function layNext(address: string) {
  const el = layReady(address)
  if (el && _rt) sourceNode(_rt.ctx, el).connect(_rt.main)
  return el
}

function link(ctx: AudioContext, el: HTMLAudioElement) {
  if (!_specLinked) {
    try {
      const src = sourceNode(ctx, el)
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

function wire(ctx: AudioContext, src: MediaElementAudioSourceNode, an: AnalyserNode): RealtimeChain {
  const main = _ensureMainGain(ctx)
  _eqChain(src, an, main)
  const { nc, ng } = _rtTail(ctx, an)
  return { ctx, src, main, an, norm: ng, night: nc, db: new Float32Array(an.frequencyBinCount) }
}

/** How the chain's analyser measures: samples in its window, and its smoothing over time, 0 to 1. */
let fftSize = 1024
let smoothing = 0

/** Has the chain, this one and those to come, measure in another way. The song plays on. */
export function _plRebuildAnalyser(size: number, smooth: number) {
  fftSize = size
  smoothing = smooth
  if (!_rt) return
  if (_rt.an.fftSize === size) {
    _rt.an.smoothingTimeConstant = smooth
    return
  }
  const { ctx, src, an } = _rt
  try {
    const next = newAnalyser(ctx, size, smooth)
    an.disconnect()
    setChain(wire(ctx, src, next))
  } catch (error) {
    console.error('[spec] FFT 热切换失败', error)
  }
}

/** The song plays natively from here on: nothing of the chain stays, nor of one that was to come. */
export function dropChain() {
  stopWaiting()
  dropOthers()
  _rt?.src.disconnect()
  _rt?.an.disconnect()
  setChain(null)
  _applyVolume()
}

/** Clears the way after the player's element could not be linked; null where sound cannot be had. */
export function _plFreshAudioCtx(): AudioContext | null {
  try {
    // A browser links an element once in its life: another context would be refused just the same.
    if (_specLinked && !_rt) _plRebuildAudioEl()
    else _plCloseAudioCtx()
    return ensureAudioCtx()
  } catch {
    return null
  }
}

export function startLink() {
  elementTookOver.on(() => {
    if (!_rt) return
    const src = sourceNode(_rt.ctx, playerAudio)
    src.connect(_rt.main)
    setChain({ ..._rt, src })
  })
  elementReplaced.on(() => {
    _specLinked = false
    dropChain()
  })
  // An element that is linked would stand still with its context, for good.
  contextGone.on(() => {
    if (!_specLinked) return dropChain()
    if (isComputer) _zvFadeArmIn() // there it is linked again, before it is heard
    _plRebuildAudioEl()
  })
}
