import { _plId3v2Size } from '../../storage/mp3'
import { aacRate, FREQ_OK } from './mp4_boxes'
import { type ClipSource, type Cut, readBytes } from './source'

const WINDOW = 1024 ** 2
const FRAME_SAMPLES = 1024
const HEADER = 7

/** Takes the frames of a stretch out of a raw AAC file. Nothing in it tells the time, so they are counted from the
 *  first. */
export async function _plAacClip(source: ClipSource, a: number, b: number): Promise<Cut> {
  let at = _plId3v2Size(await readBytes(source, 0, 10))
  let rate = 0
  let count = 0
  let from = 0
  /** Bytes of the frames before and behind the stretch. */
  let start = at
  let end = at
  const frameOf = (sec: number) => (sec * rate) / FRAME_SAMPLES

  scan: while (at + HEADER <= source.size) {
    const bytes = await readBytes(source, at, at + WINDOW)
    let i = 0
    while (i + HEADER <= bytes.length) {
      const length = frameLength(bytes, i)
      if (!length) {
        i++
        continue
      }
      rate ||= aacRate(((bytes[i + 2] as number) >> 2) & 15)
      if (count > frameOf(b) + 1) break scan
      if (count <= Math.max(0, Math.floor(frameOf(a)) - 1)) {
        start = at + i
        from = count
      }
      i += length
      end = at + i
      count++
    }
    if (!i) break
    at += i
  }
  if (!count) throw new Error('未找到有效的 AAC(ADTS) 帧')
  return {
    data: await readBytes(source, start, end),
    from: (from * FRAME_SAMPLES) / rate,
    b: (count * FRAME_SAMPLES) / rate,
  }
}

/** Length of the frame that begins here, 0 for none. */
function frameLength(bytes: Uint8Array, i: number) {
  if (bytes[i] !== 0xff) return 0
  const [kind = 0, rate = 0, size = 0, more = 0, rest = 0] = bytes.subarray(i + 1, i + 6)
  if ((kind & 0xf6) !== 0xf0 || !FREQ_OK((rate >> 2) & 15)) return 0
  const length = ((size & 3) << 11) | (more << 3) | (rest >> 5)
  return length < HEADER ? 0 : length
}
