// Browsers read megabytes of a song with a cover before they start it. So what the player's element gets has another
// first letter in the picture's name, and counts as a song without one. Every length and place stays the same.

/** Marks the address of a song that the player's element asks for. Downloads and tag readers get the file as it is. */
export const FOR_PLAYER = 'plays'
/** The letter that stands there instead. */
export const OTHER = 'X'

const WINDOW = 4096

/** The places of those letters: pictures in ID3 tags and in MP4 files. `read` gives the bytes from one place up to
 *  another, or fewer at the end. */
export async function coverPlaces(
  read: (from: number, to: number) => Promise<Uint8Array>,
  size: number,
): Promise<number[]> {
  let start = 0
  let bytes = await read(0, WINDOW)
  const view = async (at: number, length: number) => {
    if (at < start || at + length > start + bytes.length) {
      bytes = await read(at, Math.min(size, at + WINDOW))
      start = at
    }
    const from = at - start
    return bytes.length >= from + length ? new DataView(bytes.buffer, bytes.byteOffset + from, length) : null
  }
  const places: number[] = []
  const head = await view(0, 10)
  if (!head) return places
  if (text(head, 0, 3) === 'ID3') await inTag(head, view, places)
  else if (text(head, 4, 4) === 'ftyp') await inBoxes(0, size, view, places)
  return places
}

type View = (at: number, length: number) => Promise<DataView | null>

const text = (view: DataView, at: number, length: number) =>
  Array.from({ length }, (_, i) => String.fromCharCode(view.getUint8(at + i))).join('')

/** Sizes in tags leave the first bit of each byte free. */
const spread = (view: DataView, at: number) =>
  [0, 1, 2, 3].reduce((sum, i) => sum * 128 + (view.getUint8(at + i) & 127), 0)

async function inTag(head: DataView, view: View, places: number[]) {
  const version = head.getUint8(3)
  const [name, length] = version > 2 ? [4, 10] : [3, 6]
  const end = 10 + spread(head, 6)
  let at = 10
  if (version > 2 && head.getUint8(5) & 64) {
    const more = await view(at, 4)
    if (more) at += version > 3 ? spread(more, 0) : 4 + more.getUint32(0)
  }
  while (at + length < end) {
    const frame = await view(at, length)
    const kind = frame ? text(frame, 0, name) : ''
    if (!frame || !/^[A-Z\d]+$/.test(kind)) return
    if (/^A?PIC$/.test(kind)) places.push(at)
    at += length
    if (version > 3) at += spread(frame, 4)
    else at += version > 2 ? frame.getUint32(4) : frame.getUint32(2) & 0xffffff
  }
}

const PARENTS = /^(moov|udta|meta|ilst)$/

async function inBoxes(from: number, to: number, view: View, places: number[]) {
  let at = from
  while (at + 8 <= to) {
    const box = await view(at, Math.min(16, to - at))
    if (!box) return
    const kind = text(box, 4, 4)
    let size = box.getUint32(0)
    let head = 8
    if (size === 1 && box.byteLength === 16) {
      size = Number(box.getBigUint64(8))
      head = 16
    } else if (!size) size = to - at
    if (size < head) return
    if (kind === 'covr') places.push(at + 4)
    // This one has four bytes of its own before its children.
    if (kind === 'meta') head += 4
    if (PARENTS.test(kind)) await inBoxes(at + head, Math.min(to, at + size), view, places)
    if (kind === 'moov') return
    at += size
  }
}
