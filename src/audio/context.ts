/** The page's one audio context, or none: it is given up whenever the song can play without it. */
export let audioCtx: AudioContext | null = null
/** Born with each context. The microphone feeds it; taps fall back to it while the player has no chain. */
export let analyser: AnalyserNode | null = null

export function ensureAudioCtx(): AudioContext {
  if (!audioCtx) {
    audioCtx = new AudioContext()
    analyser = new AnalyserNode(audioCtx, {
      fftSize: 1024,
      smoothingTimeConstant: 0,
      minDecibels: -95,
      maxDecibels: 0,
    })
  }
  if (audioCtx.state === 'suspended') audioCtx.resume().catch(() => {})
  return audioCtx
}

/** Makes a context if there is none. */
export function _ctxRunning() {
  try {
    return ensureAudioCtx().state === 'running'
  } catch {
    return false
  }
}

/** After a refused link of the player's element: what lets the next try succeed. Null when sound cannot be had. */
export function _plFreshAudioCtx(): AudioContext | null {
  return ensureAudioCtx()
}

/** Back to native output: whoever needs a context next gets a new one. */
export function _plCloseAudioCtx() {
  audioCtx?.close().catch(() => {})
  audioCtx = null
}

export function startAudioContext() {}
