import { _plId3v2Size } from '../../storage/mp3'
import { type Clip, type ClipSource, joinBytes, readBytes, text4, viewOf } from './source'

// The bit rate of FLAC changes with the music, but each frame says which sample it begins with. The place is guessed,
// looked at and guessed again, with a few small reads.

const WINDOW = 64 * 1024
/** Near enough: the clip tells its true end. */
const NEAR_SEC = 0.25

interface Frame {
  at: number
  sample: number
}

/** Null when this is no FLAC file after all. */
export async function flacClip(
  source: ClipSource,
  a: number,
  b: number,
  length: number,
): Promise<Clip | null> {
  const info = await streamInfo(source)
  if (!info) return null
  const { head, rate, block, start } = info
  const total = info.total || Math.round(length * rate)

  async function frameFrom(at: number, low: Frame, high: Frame) {
    const bytes = await readBytes(source, at, at + WINDOW)
    for (let i = bytes.indexOf(0xff); i >= 0; i = bytes.indexOf(0xff, i + 1)) {
      const sample = firstSample(bytes, i, block)
      if (sample >= low.sample && sample <= high.sample) return { at: at + i, sample }
    }
    return null
  }

  async function frameAt(sec: number): Promise<Frame> {
    const wanted = sec * rate
    let low: Frame = { at: start, sample: 0 }
    let high: Frame = { at: source.size, sample: total }
    for (let step = 0; step < 40; step++) {
      if (wanted - low.sample < NEAR_SEC * rate || high.at - low.at < 2) return low
      if (high.sample - wanted < NEAR_SEC * rate) return high
      // Every third time in the middle: guesses alone may creep.
      const share = step % 3 === 2 ? 0.5 : (wanted - low.sample) / (high.sample - low.sample)
      const at = low.at + 1 + Math.floor(share * (high.at - low.at - 1))
      const frame = await frameFrom(at, low, high)
      if (!frame || frame.at >= high.at) high = { at, sample: high.sample }
      else if (frame.sample <= wanted) low = frame
      else high = frame
    }
    return low
  }

  const first = await frameAt(a)
  const end = await frameAt(b)
  const sound = await readBytes(source, first.at, end.at)
  return { data: joinBytes([head, sound]), b: end.sample / rate }
}

/** What the file says of itself, and where its sound begins. */
async function streamInfo(source: ClipSource) {
  const tag = _plId3v2Size(await readBytes(source, 0, 10))
  const top = await readBytes(source, tag, tag + 42)
  if (top.length < 42 || text4(top) !== 'fLaC') return null
  const view = viewOf(top)
  let start = tag + 4
  for (let isLast = false; !isLast; ) {
    const block = await readBytes(source, start, start + 4)
    if (block.length < 4) return null
    isLast = (block[0] as number) > 127
    start += 4 + (viewOf(block).getUint32(0) & 0xffffff)
  }
  const rate = view.getUint32(18) >>> 12
  const total = ((top[21] as number) & 15) * 2 ** 32 + view.getUint32(22)
  // The clip gets this head: its only block, without the length and the checksum of the whole song.
  const head = top.slice()
  head[4] = 0x80
  head[21] = (top[21] as number) & 0xf0
  head.fill(0, 22)
  return rate ? { head, rate, total, block: view.getUint16(8), start } : null
}

/** The number of the first sample of the frame that begins here, -1 for none. `block`: samples a frame, where all have
 *  the same number. */
function firstSample(b: Uint8Array, i: number, block: number) {
  const at = (offset: number) => b[i + offset] ?? 0
  const [sizes, channels] = [at(2), at(3)]
  const isFrame =
    i + 16 <= b.length &&
    (at(1) & 0xfe) === 0xf8 &&
    sizes >> 4 > 0 &&
    (sizes & 15) < 15 &&
    channels >> 4 < 11 &&
    !(channels & 1)
  if (!isFrame) return -1

  // A number in the manner of UTF-8: the first byte's leading ones count its bytes.
  const lead = at(4)
  const length = lead < 128 ? 1 : Math.clz32(~(lead << 24))
  let number = lead & (length === 1 ? 127 : 127 >> length)
  for (let k = 1; k < length; k++) number = number * 64 + (at(4 + k) & 63)

  const extra = [0, 0, 0, 0, 0, 0, 1, 2][sizes >> 4] ?? 0
  const end = 4 + length + extra + ([1, 2, 2][(sizes & 15) - 12] ?? 0)
  let crc = 0
  for (let k = 0; k < end; k++) {
    crc ^= at(k)
    for (let bit = 0; bit < 8; bit++) crc = (crc << 1) ^ (crc & 128 ? 0x107 : 0)
  }
  if (crc !== at(end)) return -1
  return at(1) & 1 ? number : number * block
}
