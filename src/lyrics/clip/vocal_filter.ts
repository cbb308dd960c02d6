import { toPcm } from '../../audio/pcm'

// A microphone beside loud music records drums and bass above all, and the song is not recognised. This takes them out
// and lifts the voice.

/** Slope of the shelf and quality of the high-pass. */
// biome-ignore lint/suspicious/noApproximativeNumericConstant: this filter was tuned with the rounded number
const Q = 0.707
const PEAK = 0.891
const GAIN_MAX = 6
/** What is quieter is left alone: it would only become loud noise. */
const SILENCE = 0.02

type Coefficients = [b0: number, b1: number, b2: number, a1: number, a2: number]

/** One section by the formulas of the Audio EQ Cookbook. */
export function _biquadCoeffs(
  type: 'highpass' | 'highshelf',
  rate: number,
  f0: number,
  gainDB = 0,
): Coefficients {
  const w = (2 * Math.PI * f0) / rate
  const [cos, sin] = [Math.cos(w), Math.sin(w)]
  const over = (a0: number, ...rest: Coefficients) => rest.map((value) => value / a0) as Coefficients
  if (type === 'highpass') {
    const alpha = sin / (2 * Q)
    return over(1 + alpha, (1 + cos) / 2, -(1 + cos), (1 + cos) / 2, -2 * cos, 1 - alpha)
  }
  const A = 10 ** (gainDB / 40)
  const k = Math.sqrt(A) * sin * Math.sqrt((A + 1 / A) * (1 / Q - 1) + 2)
  const [sum, less] = [A + 1, A - 1]
  return over(
    sum - less * cos + k,
    A * (sum + less * cos + k),
    -2 * A * (less + sum * cos),
    A * (sum + less * cos - k),
    2 * (less - sum * cos),
    sum - less * cos - k,
  )
}

function _applyBiquad(samples: Float32Array, [b0, b1, b2, a1, a2]: Coefficients) {
  let [x1, x2, y1, y2] = [0, 0, 0, 0]
  for (let i = 0; i < samples.length; i++) {
    const x = samples[i] as number
    const y = b0 * x + b1 * x1 + b2 * x2 - a1 * y1 - a2 * y2
    x2 = x1
    x1 = x
    y2 = y1
    y1 = y
    samples[i] = y
  }
}

/** In plain loops, since callbacks for each of a million samples stop the picture. */
export function enhanceVocal(samples: Int16Array, rate: number) {
  const sound = new Float32Array(samples.length)
  for (let i = 0; i < sound.length; i++) sound[i] = (samples[i] as number) / 32768
  _applyBiquad(sound, _biquadCoeffs('highpass', rate, 150))
  _applyBiquad(sound, _biquadCoeffs('highshelf', rate, 3000, 4))
  let peak = 0
  for (let i = 0; i < sound.length; i++) peak = Math.max(peak, Math.abs(sound[i] as number))
  const gain = peak > SILENCE ? Math.min(GAIN_MAX, PEAK / peak) : 1
  for (let i = 0; i < sound.length; i++) sound[i] = (sound[i] as number) * gain
  return toPcm(sound)
}
