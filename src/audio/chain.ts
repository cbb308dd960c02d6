import { event } from '../core/events'

//  element ► main gain ► equalisers ► analyser ► night compressor ► loudness ► volume ► speakers
//            (crossfade)                 └► taps
//
// The song's way through the audio graph, while it takes that one: `link` builds it and takes it down again. Without
// a chain the element plays natively.

export interface RealtimeChain {
  readonly ctx: AudioContext
  /** The player's element; another one when the next song takes over. */
  readonly src: MediaElementAudioSourceNode
  /** Measured here, and tapped: after the equalisers, before night mode, loudness and volume. */
  readonly an: AnalyserNode
  readonly norm: GainNode
  /** The crossfade's gain, 1 at rest. */
  readonly main: GainNode
  readonly night: DynamicsCompressorNode | null
  /** One value for each bin of `an`, filled by whoever reads it. */
  readonly db: Float32Array<ArrayBuffer>
}

/** The chain that the song sounds through ("realtime"); null while it plays natively. */
export let _rt: RealtimeChain | null = null

/** There is a new chain, the old one has another analyser, or it is gone: taps follow. */
export const chainChanged = event('chainChanged')

/** For `link` alone. */
export function setChain(chain: RealtimeChain | null) {
  const tapped = _rt?.an
  _rt = chain
  if (chain?.an !== tapped) chainChanged()
}

/** Sound really flows through the chain. */
export function _rtSoundAlive(): boolean {
  if (!_rt) return false
  const samples = new Float32Array(_rt.an.fftSize)
  _rt.an.getFloatTimeDomainData(samples)
  return samples.some((sample) => Math.abs(sample) > 0.002)
}
