import { event } from '../core/events'

// The context is not permanent. It comes with the first touch or with whoever needs it, and is given up whenever
// the song can play without it, because platforms stop a page that holds one in the background.

/** The page's one audio context, or none. */
export let audioCtx: AudioContext | null = null
/** Born with each context. The microphone feeds it; taps fall back to it while the player has no chain. */
export let analyser: AnalyserNode | null = null

/** The page gives its context up, which closes next: whatever sounds through it goes another way now. */
export const contextGone = event('contextGone')
/** The context has begun to run. */
export const contextRuns = event('contextRuns')
/** It has stopped: the page rests, or the platform has taken its sound. */
export const contextStops = event('contextStops')

export const newAnalyser = (ctx: BaseAudioContext, fftSize = 1024, smoothingTimeConstant = 0) =>
  new AnalyserNode(ctx, { fftSize, smoothingTimeConstant, minDecibels: -95, maxDecibels: 0 })

/** The context, which may still be on its way to "running": see `ctxResumed`. Throws where sound cannot be had. */
export function ensureAudioCtx(): AudioContext {
  // The platform may close it, too. Nothing sounds through a closed one any more.
  if (audioCtx?.state === 'closed') _plCloseAudioCtx()
  const ctx = audioCtx ?? newContext()
  if (ctx.state !== 'running') ctx.resume().catch(() => {})
  return ctx
}

/** The system takes a moment to name another device. */
const DEVICE_MS = 500

function newContext() {
  // The default hurries, for games, and drops out whenever the machine is busy.
  const ctx = new AudioContext({ latencyHint: 'playback' })
  analyser = newAnalyser(ctx)
  audioCtx = ctx
  ctx.onstatechange = () => {
    if (ctx === audioCtx) (ctx.state === 'running' ? contextRuns : contextStops)()
  }
  // Its loudspeaker is gone: it never runs again, and a song that is linked to it would stay silent for good.
  ctx.addEventListener('error', () =>
    setTimeout(() => ctx === audioCtx && ctx.state !== 'running' && _plCloseAudioCtx(), DEVICE_MS),
  )
  return ctx
}

/** Makes a context if there is none. */
export function _ctxRunning() {
  try {
    return ensureAudioCtx().state === 'running'
  } catch {
    return false
  }
}

/** Has the context run, where sound can be had at all. Music also plays without one. */
export function wakeAudioCtx() {
  _ctxRunning()
}

/** Whether the context runs, after waiting for it a moment: outside a gesture some browsers never answer. */
export async function ctxResumed() {
  if (!_ctxRunning())
    await Promise.race([audioCtx?.resume().catch(() => {}), new Promise((late) => setTimeout(late, 1000))])
  return audioCtx?.state === 'running'
}

/** Gives the context up; the song goes on natively, and the next who needs a context gets a new one. */
export function _plCloseAudioCtx() {
  const ctx = audioCtx
  audioCtx = null
  contextGone()
  if (ctx && ctx.state !== 'closed') ctx.close().catch(() => {})
}

let _ctxUnlocked = false

/** Browsers let sound begin in a gesture only, and may refuse even that. Each one tries until a context has run; after
 *  that it wakes the one that there is, should the platform have stopped it. */
async function _unlockAudioCtx() {
  if (_ctxUnlocked && (!audioCtx || audioCtx.state === 'running')) return
  if (await ctxResumed()) _ctxUnlocked = true
}

/** One sample. */
const SILENCE = 'data:audio/wav;base64,UklGRiYAAABXQVZFZm10IBAAAAABAAEAgLsAAAB3AQACABAAZGF0YQIAAAAAAA=='

/** The page's first context holds it up for 0.2 to 0.4 s while the browser opens its way to the loudspeakers, and that
 *  is not to happen in the first tap. Loading a sound has the browser do it beside the page. */
function prepare() {
  const sound = new Audio(SILENCE)
  sound.oncanplay = () => {
    if (!audioCtx && !document.hidden)
      newContext()
        .suspend()
        .catch(() => {})
  }
}

export function startAudioContext() {
  for (const type of ['pointerdown', 'touchstart', 'touchend', 'click', 'keydown'])
    document.addEventListener(type, _unlockAudioCtx, { capture: true, passive: true })
  if ('requestIdleCallback' in window) requestIdleCallback(prepare)
}
