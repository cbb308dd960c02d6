// The picture that the player's live spectrum would show of a song, for tables that players read instead.

export const BANDS = 64
export const FPS = 30
/** In front of a stored table's frames stand their number and the rate × 1000. */
export const HEAD = 8

/** The player's usual settings, for the rate of its picture: the reference level falls by a half within 2.3 s. */
const GATE_OPEN = -52
const GATE_CLOSE = -65
const DECAY = 0.995 ** 2
const GAMMA = 0.6
const TILT = 1.3

/** Magnitudes of a real signal, lowest frequency first, as a browser's analyser gives them. */
function analyser(size: number) {
  const window = Float64Array.from(
    { length: size },
    (_, i) => 0.42 - 0.5 * Math.cos((2 * Math.PI * i) / size) + 0.08 * Math.cos((4 * Math.PI * i) / size),
  )
  const cos = Float64Array.from({ length: size / 2 }, (_, i) => Math.cos((2 * Math.PI * i) / size))
  const sin = Float64Array.from({ length: size / 2 }, (_, i) => Math.sin((2 * Math.PI * i) / size))
  const bits = Math.log2(size)
  const order = Uint16Array.from({ length: size }, (_, i) => {
    let place = 0
    for (let bit = 0; bit < bits; bit++) place |= ((i >> bit) & 1) << (bits - 1 - bit)
    return place
  })
  const re = new Float64Array(size)
  const im = new Float64Array(size)
  const out = new Float64Array(size / 2)

  return (samples: Float32Array, start: number) => {
    for (let i = 0; i < size; i++)
      re[order[i] as number] = (samples[start + i] as number) * (window[i] as number)
    im.fill(0)
    for (let half = 1; half < size; half *= 2) {
      const step = size / 2 / half
      for (let block = 0; block < size; block += 2 * half)
        for (let k = 0; k < half; k++) {
          const [a, b] = [block + k, block + k + half]
          const [c, s] = [cos[k * step] as number, sin[k * step] as number]
          const [x, y] = [re[b] as number, im[b] as number]
          const [tx, ty] = [x * c + y * s, y * c - x * s]
          re[b] = (re[a] as number) - tx
          im[b] = (im[a] as number) - ty
          re[a] = (re[a] as number) + tx
          im[a] = (im[a] as number) + ty
        }
    }
    for (let i = 0; i < out.length; i++) out[i] = Math.hypot(re[i] as number, im[i] as number) / size
    return out
  }
}

/** Turns sound into frames of 64 bytes, 30 a second, as it comes in. Recordings are taken at any loudness. */
export function createTable(rate: number, { isRecording = false } = {}) {
  // Other rates get windows of about the same time, 21 ms.
  const size = 2 ** Math.round(Math.log2((1024 * rate) / 48_000))
  const magnitudes = analyser(size)
  const binOf = (band: number) => Math.floor(((band / BANDS) ** 2 * 24_000 * size) / rate)
  const edges = Array.from({ length: BANDS + 1 }, (_, band) => binOf(band))

  let frames = new Uint8Array(BANDS * FPS * 300)
  let count = 0
  // Sound that later frames may need, and how much went before it.
  let held = new Float32Array(size)
  let gone = -size
  let level = 0.001
  let isSilent = true
  const bands = new Float64Array(BANDS)

  function add(spectrum: Float64Array) {
    if (frames.length < (count + 1) * BANDS) {
      const more = new Uint8Array(frames.length * 2)
      more.set(frames)
      frames = more
    }
    const at = count++ * BANDS
    let loudest = 0
    for (const value of spectrum) if (value > loudest) loudest = value
    isSilent = 20 * Math.log10(loudest) < (isSilent ? GATE_OPEN : GATE_CLOSE)
    if (isSilent && !isRecording) return
    let most = 1e-4
    for (let band = 0; band < BANDS; band++) {
      const from = edges[band] as number
      const to = Math.max(from + 1, edges[band + 1] as number)
      let sum = 0
      for (let bin = from; bin < to && bin < spectrum.length; bin++) sum += spectrum[bin] as number
      const value = sum / (to - from)
      bands[band] = value
      if (value > most) most = value
    }
    level = Math.max(level * DECAY, most)
    for (let band = 0; band < BANDS; band++) {
      const value = Math.min(1, ((bands[band] as number) / level) ** GAMMA) * (1 + (band / BANDS) * TILT)
      frames[at + band] = Math.min(1, value) * 255 + 0.5
    }
  }

  return {
    push(channels: Float32Array[]) {
      const [first] = channels
      if (!first) return
      const all = new Float32Array(held.length + first.length)
      all.set(held)
      for (const channel of channels)
        for (let i = 0; i < first.length; i++)
          all[held.length + i] = (all[held.length + i] as number) + (channel[i] as number) / channels.length
      // A frame shows the sound just before its time.
      let start = 0
      for (;;) {
        start = Math.round((count * rate) / FPS) - size - gone
        if (start + size > all.length) break
        add(magnitudes(all, start))
      }
      start = Math.min(start, all.length)
      held = all.slice(start)
      gone += start
    },
    /** All frames so far. */
    frames: () => frames.subarray(0, count * BANDS),
  }
}
