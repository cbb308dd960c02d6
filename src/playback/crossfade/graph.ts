import { _rt } from '../../audio/chain'
import { _eqInputNode } from '../../audio/eq'
import { xfStyle } from './settings'

// How loud and how full the two songs of a mix are. The new one has the player's way, whose main gain is the mix's
// meanwhile; the old one has a way of its own into the same chain.

export const QUIET = 0.0001

export interface OldWay {
  src: AudioNode
  gain: GainNode
  /** Makes good what the player's loudness does to the old song. */
  level: GainNode
  low: BiquadFilterNode
  filter: BiquadFilterNode | null
}

export function wire(ctx: BaseAudioContext, src: AudioNode, an: AnalyserNode): OldWay {
  const gain = new GainNode(ctx, { gain: QUIET })
  const level = new GainNode(ctx)
  const low = new BiquadFilterNode(ctx, { type: 'lowshelf', frequency: 180 })
  const filter =
    xfStyle === 'smooth'
      ? null
      : new BiquadFilterNode(ctx, {
          type: xfStyle === 'lp' ? 'lowpass' : 'highpass',
          frequency: xfStyle === 'lp' ? 20_000 : 20,
          Q: Math.SQRT1_2,
        })
  const end = src.connect(gain).connect(level).connect(low)
  ;(filter ? end.connect(filter) : end).connect(_eqInputNode(ctx) ?? an)
  return { src, gain, level, low, filter }
}

export function ramp(
  param: AudioParam,
  { currentTime: now }: BaseAudioContext,
  value: number,
  seconds: number,
) {
  const from = param.value
  param.cancelScheduledValues(0)
  param.setValueAtTime(from, now)
  param.linearRampToValueAtTime(value, now + seconds)
}

/** What each part of the graph has at that ratio. Equal power: the sum of the squares stays 1. */
const shapes = {
  old: (m: number) => Math.max(QUIET, Math.cos((m * Math.PI) / 2)),
  new: (m: number) => Math.max(QUIET, Math.sin((m * Math.PI) / 2)),
  /** Two kick drums never sound together. */
  low: (m: number) => -18 * Math.min(1, m / 0.38),
  lowpass: (m: number) => 20_000 * 0.0125 ** late(m),
  highpass: (m: number) => 20 * 75 ** late(m),
}
const late = (m: number) => Math.max(0, (m - 0.4) / 0.6)

/** Straight pieces of which each curve is made. */
const PIECES = 64

/** Brings both songs to that ratio, and in so many seconds on to the new one alone; 0 to stay there. The audio thread
 *  has the whole way, so that neither a busy page nor a hidden one is heard. */
export function cross({ gain, low, filter }: OldWay, ctx: BaseAudioContext, ratio: number, seconds: number) {
  const now = ctx.currentTime
  const way = (param: AudioParam, shape: (m: number) => number) => {
    if (seconds < 0.05) return ramp(param, ctx, shape(ratio), 0.03)
    const from = param.value
    param.cancelScheduledValues(0)
    param.setValueAtTime(from, now)
    for (let i = 1; i <= PIECES; i++)
      param.linearRampToValueAtTime(shape(ratio + ((1 - ratio) * i) / PIECES), now + (seconds * i) / PIECES)
  }
  way(gain.gain, shapes.old)
  way(low.gain, shapes.low)
  if (_rt) way(_rt.main.gain, shapes.new)
  if (filter) way(filter.frequency, filter.type === 'lowpass' ? shapes.lowpass : shapes.highpass)
}

/** Digital silence and what decoders make of it stay below; a soft beginning does not. */
const HEARD = 0.008

export interface Tap {
  hears(): boolean
  end(): void
}

/** Hears the new song alone, while nobody else does. Null without a chain. */
export function tapPlayer(): Tap | null {
  if (!_rt) return null
  const { ctx, src } = _rt
  const an = new AnalyserNode(ctx, { fftSize: 512, smoothingTimeConstant: 0 })
  const samples = new Float32Array(an.fftSize)
  src.connect(an)
  return {
    hears() {
      an.getFloatTimeDomainData(samples)
      return Math.hypot(...samples) / Math.sqrt(samples.length) > HEARD
    },
    end() {
      try {
        src.disconnect(an)
      } catch {} // the chain was taken apart
    },
  }
}
