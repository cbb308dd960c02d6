// Browsers read megabytes of a song with a cover before they start it. So what the player's element gets counts as a song
// without one: some bytes are others there. Every length and place stays the same.

/** Marks the address of a song that the player's element asks for. Downloads and tag readers get the file as it is. */
export const FOR_PLAYER = 'plays'
/** Its value for browsers that skip a large tag only when it comes in two (`inTwo`). */
export const IN_TWO = '2'

/** What stands at this place instead. */
export type Patch = { at: number; bytes: Uint8Array<ArrayBuffer> }

const WINDOW = 4096
/** Parts of a song that are looked at. Nobody's has as many, but a stranger's may have millions. */
const MOST = 5000

/** What the player gets instead of pictures in ID3 tags and in MP4 files. `read` gives the bytes from one place up to
 *  another, or fewer at the end. */
export async function withoutCovers(
  read: (from: number, to: number) => Promise<Uint8Array>,
  size: number,
  mayBeInTwo = false,
): Promise<Patch[]> {
  let start = 0
  let bytes = await read(0, WINDOW)
  let left = MOST
  const view = async (at: number, length: number) => {
    if (!left--) throw new Error('There is no end to this song.')
    if (at < start || at + length > start + bytes.length) {
      bytes = await read(at, Math.min(size, at + WINDOW))
      start = at
    }
    const from = at - start
    return bytes.length >= from + length ? new DataView(bytes.buffer, bytes.byteOffset + from, length) : null
  }
  const patches: Patch[] = []
  const head = await view(0, 10)
  if (!head) return patches
  if (text(head, 0, 3) === 'ID3') {
    const end = tagEnd(head)
    const next = mayBeInTwo && end > LARGE ? await view(end, 2) : null
    // MPEG audio, layer III: other songs may have such a tag too.
    if (next && (next.getUint16(0) & 0xffe6) === 0xffe2) patches.push({ at: 0, bytes: inTwo(end) })
    else await inTag(head, view, patches)
  } else if (text(head, 4, 4) === 'ftyp') await inBoxes(0, size, view, patches)
  return patches
}

type View = (at: number, length: number) => Promise<DataView | null>

const text = (view: DataView, at: number, length: number) =>
  Array.from({ length }, (_, i) => String.fromCharCode(view.getUint8(at + i))).join('')

/** A name that nobody knows. */
const otherName = (at: number): Patch => ({ at, bytes: Uint8Array.of(88) })

/** Sizes in tags leave the first bit of each byte free. */
const spread = (view: DataView, at: number) =>
  [0, 1, 2, 3].reduce((sum, i) => sum * 128 + (view.getUint8(at + i) & 127), 0)
const toSpread = (size: number) => [21, 14, 7, 0].map((bits) => (size >> bits) & 127)

/** Where a tag ends, with its footer. */
const tagEnd = (head: DataView) => spread(head, 6) + (head.getUint8(3) > 3 && head.getUint8(5) & 16 ? 20 : 10)

/** Smaller tags are read with the first bytes of the song anyway. */
const LARGE = 32_768

/** Chromium reads on until it has the whole tag and some of the song, up to a megabyte, before it knows an MP3; only then
 *  it skips the tag. Here it knows one after 2 KB, which stand in place of the tag's first: a tag with one short text,
 *  then one that ends where the old one does and is to be skipped unread, full of the shortest frames there are. The
 *  browser looks for frames ten bytes further on than the first tag ends, since its flags have a bit that means nothing
 *  in this version. The page tries that before it asks for it. */
export function inTwo(end: number): Uint8Array<ArrayBuffer> {
  // Without any text the browser would look for another tag at the song's end.
  const words = [...ascii('TSSE'), 0, 0, 0, 2, 0, 0, 0, 88]
  const first = [...ascii('ID3'), 3, 0, 16, ...toSpread(words.length), ...words]
  const second = [...ascii('ID3'), 2, 0, 64, ...toSpread(end - first.length - 10)]
  const bytes = new Uint8Array(2048)
  bytes.set([...first, ...second])
  for (let at = first.length + second.length; at < bytes.length - 24; at += 24)
    bytes.set([0xff, 0xf3, 0x14, 0xc0], at)
  return bytes
}

const ascii = (text: string) => new TextEncoder().encode(text)

async function inTag(head: DataView, view: View, patches: Patch[]) {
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
    if (/^A?PIC$/.test(kind)) patches.push(otherName(at))
    at += length
    if (version > 3) at += spread(frame, 4)
    else at += version > 2 ? frame.getUint32(4) : frame.getUint32(2) & 0xffffff
  }
}

const PARENTS = /^(moov|udta|meta|ilst)$/

async function inBoxes(from: number, to: number, view: View, patches: Patch[]) {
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
    if (kind === 'covr') patches.push(otherName(at + 4))
    // This one has four bytes of its own before its children.
    if (kind === 'meta') head += 4
    if (PARENTS.test(kind)) await inBoxes(at + head, Math.min(to, at + size), view, patches)
    if (kind === 'moov') return
    at += size
  }
}
