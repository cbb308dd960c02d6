import { closeSync, openSync, readSync } from 'node:fs'

// Many MP4 files have their index behind the sound. A decoder that comes to it last decodes all of that at once, and an
// hour takes three gigabytes. So it gets the index first, as if the file had been written that way.

/** No song's index is as long, bytes. */
const LONGEST = 64 << 20
/** Bytes that a decoder gets at once. */
const PIECE = 1 << 18
const PARENTS = /^(moov|trak|mdia|minf|stbl)$/

/** Tells the index that what lay in front of it, up to `place`, lies further back by its own length. */
function move(boxes: Buffer, place: number, length: number) {
  for (let at = 0; at + 8 <= boxes.length; ) {
    const size = boxes.readUInt32BE(at)
    if (size < 8) return
    const kind = boxes.toString('latin1', at + 4, at + 8)
    const inside = boxes.subarray(at + 8, at + size)
    if (PARENTS.test(kind)) move(inside, place, length)
    if (kind === 'stco')
      for (let i = 8; i + 4 <= inside.length; i += 4) {
        const offset = inside.readUInt32BE(i)
        if (offset < place) inside.writeUInt32BE(offset + length, i)
      }
    if (kind === 'co64')
      for (let i = 8; i + 8 <= inside.length; i += 8) {
        const offset = inside.readBigUInt64BE(i)
        if (offset < place) inside.writeBigUInt64BE(offset + BigInt(length), i)
      }
    at += size
  }
}

/** Waits for the drive. Should that hang, it keeps this thread, and none of those that the page needs. */
export function readAt(file: number, start: number, length: number) {
  const room = Buffer.alloc(length)
  return room.subarray(0, readSync(file, room, 0, length, start))
}

/** The index as it would stand behind the file's first box, where that ends, and where the index lies; nothing for other
 *  files. */
function indexOf(file: number) {
  let first = 0
  for (let at = 0; ; ) {
    const head = readAt(file, at, 16)
    if (head.length < 16) return
    const kind = head.toString('latin1', 4, 8)
    const size = head.readUInt32BE(0)
    const length = size === 1 ? Number(head.readBigUInt64BE(8)) : size
    if (length < 8 || (!at && kind !== 'ftyp')) return
    if (kind === 'moov') {
      if (length > LONGEST) return
      const index = readAt(file, at, length)
      move(index, at, length)
      return { first, index, place: at }
    }
    first ||= length
    at += length
  }
}

/** A song's bytes, piece by piece, for a decoder. */
export async function* bytesOf(path: string): AsyncGenerator<Uint8Array> {
  const file = openSync(path, 'r')
  function* stretch(start = 0, end = Number.POSITIVE_INFINITY) {
    for (let at = start; at < end; ) {
      const part = readAt(file, at, Math.min(PIECE, end - at))
      if (!part.length) return
      // No `Buffer`: a slice of that is no copy, by which decoders line up 32-bit samples.
      yield new Uint8Array(part.buffer, part.byteOffset, part.length)
      at += part.length
    }
  }
  try {
    const found = indexOf(file)
    if (!found) return yield* stretch()
    const { first, index, place } = found
    yield* stretch(0, first)
    yield index
    yield* stretch(first, place)
    yield* stretch(place + index.length)
  } finally {
    closeSync(file)
  }
}
