/** The way of the song from the player's element to the speakers while the page processes it. */
export interface RealtimeChain {
  ctx: AudioContext
  /** One for each element, for life. */
  src: MediaElementAudioSourceNode
  /** Measured here, and tapped: after the equalisers, before night mode, loudness and volume. */
  an: AnalyserNode
  norm: GainNode | null
  /** The crossfade's gain, 1 at rest. */
  main: GainNode | null
  night: DynamicsCompressorNode | null
  /** One value for each bin of `an`, filled by whoever reads it. */
  db: Float32Array<ArrayBuffer>
}
export let _rt: RealtimeChain | null = null
/** The current element has its media source. A browser links an element once in its life, so only a new element
 *  clears this. */
export let _specLinked = false
/** Why the last chain was refused. */
export const _plRTAbort = ''

/** The player's element was replaced, and the fresh one plays natively: its maker calls this. */
export function dropChain() {
  _rt?.src.disconnect()
  _rt?.an.disconnect()
  _rt = null
  _specLinked = false
}

/** True when a chain exists or comes with the element's next "playing"; false when it is refused. */
export function _plEnsureRealtime(): boolean {
  return !!_rt
}
/** After a change of `fftSize` in `_specCfg`. */
export function _plRebuildAnalyser() {}
/** Sound really flows through the chain. */
export function _rtSoundAlive(): boolean {
  return false
}
