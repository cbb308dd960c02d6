import { FFT_BINS, type SpectrumFrame } from '../../audio/features'

// The renderer listens to samples, and of the computer's own sound the page knows only the bands: this makes sound that
// has the same ones.

const SIZE = 1024
const SAMPLES_A_MS = 48
const SINE = Float32Array.from({ length: SIZE }, (_, i) => Math.sin((2 * Math.PI * i) / SIZE))
/** How far a low band swings at its loudest, of 128. Several of them swing together. */
const WIDE = 60

const wave = new Float32Array(SIZE)
const bytes = new Uint8ClampedArray(SIZE)

/** Unsigned samples, good until the next call. */
export function samplesOf(bands: SpectrumFrame) {
  const from = Math.round(performance.now() * SAMPLES_A_MS) % SIZE
  wave.fill(128)
  for (let band = 0; band < FFT_BINS; band++) {
    // The bands widen with the square of their number.
    const swings = Math.max(1, Math.round(((band + 0.5) / FFT_BINS) ** 2 * (SIZE / 2)))
    const wide = ((bands[band] ?? 0) ** 2 * WIDE) / Math.sqrt(swings)
    if (wide < 0.1) continue
    for (let i = 0; i < SIZE; i++)
      wave[i] = (wave[i] as number) + wide * (SINE[(swings * (from + i)) % SIZE] as number)
  }
  bytes.set(wave)
  return bytes
}
