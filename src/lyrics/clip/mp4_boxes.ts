import { text4, viewOf } from './source'

/** A box in a buffer: its type, where its payload begins, and where the box ends. */
export interface Mp4Box {
  t: string
  s: number
  e: number
}

export const _mp4Four = text4

/** The boxes that lie one after another in a stretch of the buffer. A damaged size ends the list. */
export function _mp4Children(b: Uint8Array, start: number, end: number): Mp4Box[] {
  const view = viewOf(b)
  const boxes: Mp4Box[] = []
  let at = start
  while (at + 8 <= end) {
    let size = view.getUint32(at)
    let header = 8
    if (size === 1) {
      if (at + 16 > b.length) break
      size = Number(view.getBigUint64(at + 8))
      header = 16
    } else if (size === 0) size = end - at
    if (size < header || at + size > end) break
    boxes.push({ t: _mp4Four(b, at + 4), s: at + header, e: at + size })
    at += size
  }
  return boxes
}

export const _mp4Find = (boxes: readonly Mp4Box[], type: string) => boxes.find(({ t }) => t === type)

/** The descriptor at an offset: its tag, and where its body begins and ends. */
export function _mp4Desc(b: Uint8Array, at: number, limit: number) {
  let s = at + 1
  let length = 0
  let byte: number
  do {
    byte = b[s++] ?? 0
    length = (length << 7) | (byte & 127)
  } while (byte & 128 && s < limit)
  return { tag: b[at] ?? 0, s, e: s + length }
}

/** Sample rates of AAC by their index. */
const RATES = [96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350]
export const FREQ_OK = (index: number) => index < RATES.length
export const aacRate = (index: number) => RATES[index] ?? 0
