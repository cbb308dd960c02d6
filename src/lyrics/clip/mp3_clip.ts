import { _plId3v2Size, type Mp3Head, mp3Frame } from '../../storage/mp3'
import { type Clip, type ClipSource, readBytes, text4, viewOf, windowed } from './source'

// Seconds become bytes by the bit rate. Where that changes within the song, browsers only guess the place when they
// jump, by up to ten seconds in an hour, and count on exactly from there. The clip must hold what is heard: so it is
// found by the same guess, and by counting frames from there on.

type Head = Mp3Head['head']
/** A song second and the byte at which it lies. */
type Mark = [sec: number, byte: number]

/** A first frame whose rate is further from the mean than this does not speak for the song. */
const RATE_OFF = 0.05
/** Where the name of an index may stand in the first frame, by version and channels. */
const XING_AT = [13, 21, 36]
/** Samples. */
const ENCODER_DELAY = 1105
/** Frames of songs that are not here are counted no further than this, in bytes. */
const FAR = 1.2e6

export interface Played {
  /** Song second of the last jump, and its byte where that is known. */
  since: number
  byte?: number
}

/** Takes a stretch out of an MP3 file of `length` seconds. Null when it is none. */
export async function mp3Clip(
  source: ClipSource,
  length: number,
  a: number,
  b: number,
  played: Played = { since: 0 },
) {
  const { size } = source
  const tag = _plId3v2Size(await readBytes(source, 0, 16))
  const top = await readBytes(source, tag, tag + 16_384)
  const head = mp3Frame(top)
  if (!head?.br) return null
  const { marks, kind } = marksOf(top, head, tag, size, length)

  let anchor: Mark = [a, byteAt(marks, a)]
  if (kind !== 'even') {
    const { since, byte } = played
    const heard: Mark =
      byte !== undefined
        ? [since, byte]
        : kind === 'table'
          ? (marks.filter(([sec]) => sec <= since).at(-1) ?? (marks[0] as Mark))
          : [since, byteAt(marks, since)]
    if (source instanceof Blob || anchor[1] - heard[1] < FAR) anchor = heard
  }
  const clip = await framesOf(source, anchor, a, b, length ? (size * 8) / length : head.br)
  return { ...clip, ext: 'mp3' }
}

/** In a straight line between the marks. */
function byteAt(marks: Mark[], sec: number) {
  const next = marks.findIndex((mark) => mark[0] > sec)
  const [low, high] = marks.slice(next < 0 ? -2 : next - 1) as [Mark, Mark]
  return Math.round(low[1] + ((sec - low[0]) * (high[1] - low[1])) / (high[0] - low[0] || 1))
}

/** The frames from `a` to `b`, counted from the anchor. */
async function framesOf(
  source: ClipSource,
  [anchorSec, anchorByte]: Mark,
  a: number,
  b: number,
  br: number,
): Promise<Clip> {
  // The stretch may begin before the last jump.
  const back = anchorSec > a ? ((anchorSec - a) * br) / 8 : 0
  let at = Math.max(0, Math.floor(anchorByte - back))
  // One window holds the whole stretch and a little more: as a rule nothing is read twice.
  const span = Math.round(((b - a + 2) * br) / 8)
  const read = windowed(source, span)
  const frames: Mark[] = []
  let counted = 0
  /** The song second of the first frame. */
  let zero = Number.NaN
  scan: while (at < source.size) {
    const bytes = await read(at, span)
    let i = 0
    while (i + 8 <= bytes.length) {
      const frame = frameAt(bytes, i)
      const next = frame && i + frame.flen
      // Sound holds the pattern of a header by chance; another one behind it is none.
      if (!next || (next + 8 <= bytes.length && !frameAt(bytes, next))) {
        i++
        continue
      }
      if (Number.isNaN(zero) && at + i >= anchorByte)
        zero = anchorSec - counted + ((at + i - anchorByte) * 8) / br
      frames.push([counted, at + i])
      if (zero + counted >= b) break scan
      counted += frame.spf / frame.sr
      i = next
    }
    if (!i) break
    at += i
  }
  const first = frames.find(([sec]) => zero + sec >= a) ?? frames[0]
  const last = frames.at(-1)
  const data = first && last ? (await read(first[1], last[1] - first[1])).slice() : new Uint8Array()
  if (!data.length || !last) throw new Error('音频分片读取失败（网络或缓存异常），请稍后重试')
  return { data, b: zero + last[0] }
}

function frameAt(bytes: Uint8Array, i: number) {
  if (bytes[i] !== 0xff) return null
  const frame = mp3Frame(bytes.subarray(i, i + 8))
  return frame?.off === 0 ? frame : null
}

function marksOf(top: Uint8Array, head: Head, tag: number, size: number, length: number) {
  const off = tag + head.off
  const first = top.subarray(head.off)
  const isSilent = XING_AT.some((at) => /Xing|Info/.test(text4(first, at)))
  // Players leave out the silent frame, and what the encoder has put before the music.
  const start: Mark = [isSilent ? -(head.spf + ENCODER_DELAY) / head.sr : 0, off]
  const table = tableOf(first, head, off, size, length || ((size - off) * 8) / head.br)
  if (table) return { marks: [start, ...table.slice(1)], kind: 'table' }
  const mean = length ? ((size - off) * 8) / length : head.br
  const isEven = Math.abs(mean / head.br - 1) <= RATE_OFF
  const marks: Mark[] = [start, [start[0] + ((size - off) * 8) / (isEven ? head.br : mean), size]]
  return { marks, kind: isEven ? 'even' : 'mean' }
}

/** Songs of variable rate may begin with a silent frame that says how far the bytes are at each hundredth of the time
 *  (Xing), or how many bytes each stretch takes (VBRI). */
function tableOf(frame: Uint8Array, head: Head, off: number, size: number, length: number): Mark[] | null {
  const view = viewOf(frame)
  const xing = XING_AT.find((at) => text4(frame, at) === 'Xing')
  if (xing) {
    const flags = view.getUint32(xing + 4)
    if (!(flags & 4)) return null
    const bytes = flags & 2 ? view.getUint32(xing + 8 + (flags & 1 ? 4 : 0)) : size - off
    const at = xing + 8 + (flags & 1 ? 4 : 0) + (flags & 2 ? 4 : 0)
    // Browsers divide the length of all frames, which is a little more than they tell. A jump to a full hundredth, as
    // sliders make them, lies on the edge between two marks.
    const whole = flags & 1 ? (view.getUint32(xing + 8) * head.spf) / head.sr : length
    const marks = Array.from(
      frame.subarray(at, at + 100),
      (share, i): Mark => [(i / 100) * whole, off + Math.floor((share / 256) * bytes)],
    )
    return [...marks, [whole, off + bytes]]
  }
  if (text4(frame, 36) !== 'VBRI') return null
  const [count, scale, width] = [54, 56, 58].map((at) => view.getUint16(at)) as [number, number, number]
  let byte = off
  const marks: Mark[] = [[0, off]]
  for (let i = 0; i < count && 62 + (i + 1) * width <= frame.length; i++) {
    const entry = frame.subarray(62 + i * width, 62 + (i + 1) * width)
    byte += scale * entry.reduce((sum, part) => sum * 256 + part, 0)
    marks.push([((i + 1) / count) * length, byte])
  }
  return count && marks.length > 1 ? marks : null
}
