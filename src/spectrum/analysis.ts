import { FFT_BINS, measured } from '../audio/features'
import { _specCfg } from './config'
import { followTempo } from './tempo'

const SILENCE = new Float32Array(FFT_BINS)

/** Moving average of the level: music counts as loud against what went before. */
let usual = 0

/** A speed of 1 is at once. Speeds are meant for 60 frames a second, and act the same at any other rate. */
const share = (speed: number, dt: number) => 1 - (1 - speed) ** (dt * 60)

const _bandAvg = (spec: ArrayLike<number>, from: number, to: number) => {
  let sum = 0
  for (let i = from; i < to; i++) sum += spec[i] as number
  return sum / (to - from)
}

/** Makes the features out of the latest spectrum frame. Once for each drawn frame. */
export function update(dt: number) {
  const { spec, source } = measured
  const mic = source === 'mic'
  const frame = measured.sysFrame ?? SILENCE

  // A room is quieter and later than a file: the picture answers it faster.
  const rise = share(mic ? Math.max(_specCfg.attack, 0.9) : _specCfg.attack, dt)
  const fall = share(_specCfg.release, dt)
  for (let i = 0; i < FFT_BINS; i++) {
    const change = (frame[i] ?? 0) - (spec[i] as number)
    spec[i] = (spec[i] as number) + change * (change > 0 ? rise : fall)
  }

  measured.bass = _bandAvg(spec, 0, 8) * _specCfg.sens
  measured.mid = _bandAvg(spec, 8, 24) * _specCfg.sens
  measured.treble = _bandAvg(spec, 24, 56) * _specCfg.sens
  const energy = measured.bass + measured.mid + measured.treble
  measured.level = energy / 3
  measured.purity = Math.min(1, (measured.treble / (energy + 0.0001)) * 2)
  usual = (usual || measured.level) * 0.9 + measured.level * 0.1

  const threshold = Math.max(mic ? 0.12 : 0.18, usual * 1.4 + 0.06)
  const target = energy < threshold ? 0 : Math.min(1, (energy - threshold) / (threshold * 1.5))
  const opening = mic ? Math.max(_specCfg.gateAttack, 0.6) : _specCfg.gateAttack
  const speed = target > measured.gate ? opening : _specCfg.gateRelease
  measured.gate += (target - measured.gate) * share(speed, dt)

  followTempo(performance.now() / 1000)
}
