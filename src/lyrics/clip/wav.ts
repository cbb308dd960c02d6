import { toPcm } from '../../audio/pcm'
import { type Clip, type ClipSource, joinBytes, readBytes, text4, viewOf } from './source'

/** A WAV file of 16-bit samples that lie there as bytes. */
function _plWrapWav(sound: Uint8Array, rate: number, channels: number) {
  const head = new Uint8Array(44)
  const view = viewOf(head)
  const write = (at: number, text: string) => head.set(new TextEncoder().encode(text), at)
  write(0, 'RIFF')
  view.setUint32(4, 36 + sound.length, true)
  write(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, channels, true)
  view.setUint32(24, rate, true)
  view.setUint32(28, rate * channels * 2, true)
  view.setUint16(32, channels * 2, true)
  view.setUint16(34, 16, true)
  write(36, 'data')
  view.setUint32(40, sound.length, true)
  return joinBytes([head, sound])
}

export const encodeWavI16 = (samples: Int16Array, rate: number) =>
  _plWrapWav(new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength), rate, 1)

/** Samples of 16 bits from those of more; null where a file has others. */
function to16(sound: Uint8Array<ArrayBuffer>, bits: number, isFloat: boolean) {
  if (bits === 16) return sound
  if (isFloat) return bits === 32 ? new Uint8Array(toPcm(new Float32Array(sound.buffer)).buffer) : null
  if (bits !== 24 && bits !== 32) return null
  const size = bits / 8
  // The lowest bytes come first.
  return sound.filter((_, i) => i % size >= size - 2)
}

/** Takes a stretch out of a WAV file, from whole sample to whole sample. */
export async function wavClip(source: ClipSource, a: number, b: number): Promise<Clip> {
  const head = await readBytes(source, 0, 4096)
  const view = viewOf(head)
  let [channels, rate, bits, kind] = [1, 44_100, 16, 1]
  let at = 12
  for (; at + 8 <= head.length && text4(head, at) !== 'data'; ) {
    if (text4(head, at) === 'fmt ' && at + 24 <= head.length) {
      kind = view.getUint16(at + 8, true)
      // The long form names the kind behind its other fields.
      if (kind === 0xfffe && at + 34 <= head.length) kind = view.getUint16(at + 32, true)
      channels = view.getUint16(at + 10, true)
      rate = view.getUint32(at + 12, true)
      bits = view.getUint16(at + 22, true)
    }
    const size = view.getUint32(at + 4, true)
    at += 8 + size + (size & 1)
  }
  const odd = () => new Error('该 WAV 格式暂不支持直读，建议转 mp3')
  if (at + 8 > head.length || channels < 1 || channels > 2) throw odd()
  const frame = (channels * bits) / 8
  const size = Math.min(view.getUint32(at + 4, true), source.size - at - 8)
  const end = Math.min(Math.ceil(b * rate), Math.floor(size / frame))
  const start = Math.min(Math.floor(a * rate), end)
  const sound = await readBytes(source, at + 8 + start * frame, at + 8 + end * frame)
  const samples = to16(sound, bits, kind === 3)
  if (!samples) throw odd()
  return { data: _plWrapWav(samples, rate, channels), b: end / rate }
}
