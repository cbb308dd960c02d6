import { analyser } from '../audio/context'
import { FFT_BINS, features, type SpectrumFrame } from '../audio/features'
import { _specCfg } from './config'

// Turns what an analyser measures into the 64 bands that every picture reads. It runs in every frame: all arrays
// are made once and used again, so a frame is good until the next call.

/** Below this an analyser's bin is silence, dB. */
const FLOOR_DB = -95
const LEAST = 0.0001
const DB_TO_EXPONENT = Math.LN10 / 20

export const _bsFrame = {
  /** The loudest band of the recent past: every band is shown relative to it. */
  runMax: 0.001,
  /** The silence gate is closed. */
  silent: true,
}

/** 64 zeros. Nobody writes into it. */
export const _bsZero: SpectrumFrame = new Float32Array(FFT_BINS)
const frame = new Float32Array(FFT_BINS)

let amplitudes = new Float32Array(0)
/** First bin of each band, and the one behind its last. The bands widen with the square of their number. */
const from = new Uint16Array(FFT_BINS)
const to = new Uint16Array(FFT_BINS)

function fitBands(bins: number) {
  amplitudes = new Float32Array(bins)
  const edge = (band: number) => Math.floor((band / FFT_BINS) ** 2 * bins)
  for (let i = 0; i < FFT_BINS; i++) {
    from[i] = edge(i)
    to[i] = Math.min(bins, Math.max(edge(i) + 1, edge(i + 1)))
  }
}

/** From one decibel value for each bin, lowest first. `noGate` lets quiet sound through too. */
export function _bsPline(db: ArrayLike<number>, noGate = false): SpectrumFrame {
  const { gateLow, gateHigh, runDecay, gamma, tilt } = _specCfg
  const bins = db.length
  if (amplitudes.length !== bins) fitBands(bins)

  let loudest = Number.NEGATIVE_INFINITY
  for (let i = 0; i < bins; i++) if ((db[i] as number) > loudest) loudest = db[i] as number
  // Opens at the higher of the two levels and closes below the lower one, whichever is which.
  const level = _bsFrame.silent ? Math.max(gateLow, gateHigh) : Math.min(gateLow, gateHigh)
  _bsFrame.silent = !noGate && loudest < level
  if (_bsFrame.silent) return _bsZero

  for (let i = 0; i < bins; i++) {
    const value = db[i] as number
    amplitudes[i] = value > FLOOR_DB ? Math.exp(value * DB_TO_EXPONENT) : 0
  }

  let highest = LEAST
  for (let i = 0; i < FFT_BINS; i++) {
    const first = from[i] as number
    const end = to[i] as number
    let sum = 0
    for (let bin = first; bin < end; bin++) sum += amplitudes[bin] as number
    const mean = end > first ? sum / (end - first) : 0
    frame[i] = mean
    if (mean > highest) highest = mean
  }
  _bsFrame.runMax = Math.max(_bsFrame.runMax * runDecay, highest)

  for (let i = 0; i < FFT_BINS; i++) {
    const value = Math.min(1, ((frame[i] as number) / _bsFrame.runMax) ** gamma)
    frame[i] = Math.min(1, value * (1 + (i / FFT_BINS) * tilt))
  }
  return frame
}

let micDb = new Float32Array(0)

/** The frame of what the page's own analyser hears, the microphone. */
export function browserAnalyseFrame(): SpectrumFrame {
  if (!analyser) return _bsZero
  if (micDb.length !== analyser.frequencyBinCount) micDb = new Float32Array(analyser.frequencyBinCount)
  analyser.getFloatFrequencyData(micDb)
  return _bsPline(micDb, features.source === 'mic')
}
