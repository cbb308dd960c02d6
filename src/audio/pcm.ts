/** Samples from -1 to 1 as signed 16-bit numbers. */
export function toPcm(samples: Float32Array): Int16Array<ArrayBuffer> {
  const pcm = new Int16Array(samples.length)
  for (let i = 0; i < samples.length; i++) {
    const sample = Math.max(-1, Math.min(1, samples[i] as number))
    pcm[i] = sample * (sample < 0 ? 32768 : 32767)
  }
  return pcm
}
