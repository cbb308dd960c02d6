import { type ClipSource, type Cut, joinBytes, readBytes, text4, viewOf, windowed } from './source'

// Takes the pages of a stretch out of an Ogg file and makes a small valid file of them. Pages carry their time and can
// be recognised from any byte, so the place is found by halving the file.

const WINDOW = 512 * 1024
/** A page is never longer. */
const PAGE_MAX = 65_307
/** Music before and after the stretch: a decoder needs a start, and pages do not end where one wants. */
const [LEAD_SEC, TAIL_SEC] = [1, 2]
/** No packet ends on the page. */
const NONE = -1

interface Page {
  at: number
  size: number
  flags: number
  /** Position at the page's end, in samples. */
  granule: number
  serial: number
}

export async function _plOggClip(source: ClipSource, a: number, b: number): Promise<Cut> {
  const read = windowed(source, WINDOW)
  const { headers, first, rate, skip } = await beginning(read)
  const secOf = (granule: number) => Math.max(0, granule - skip) / rate
  const from = (a - LEAD_SEC) * rate + skip
  const to = (b + TAIL_SEC) * rate + skip

  const pages: Page[] = []
  let start: Page | undefined
  /** Where the page before it ended. */
  let shift = 0
  let last: Page | undefined
  /** They hold the beginning of the next page's packet. */
  let open: Page[] = []
  for (let at = await before(source, first, from); ; ) {
    const page = await pageAt(read, at)
    if (!page || (start && page.granule > to)) break
    at += page.size
    if (page.serial !== first.serial) continue
    open.push(page)
    if (page.granule === NONE) continue
    if (!start) shift = last?.granule ?? 0
    last = page
    if (start || page.granule >= from) {
      start ??= page
      pages.push(...open)
    }
    open = []
    if (page.flags & 4) break
  }
  if (!start) {
    start = last ?? first
    pages.push(start)
  }

  const parts: Uint8Array[] = []
  for (const [i, page] of [...headers, ...pages].entries()) {
    const bytes = (await readBytes(source, page.at, page.at + page.size)).slice()
    const view = viewOf(bytes)
    const isSound = i >= headers.length
    if (isSound && page.granule !== NONE) view.setBigInt64(6, BigInt(page.granule - shift), true)
    bytes[5] = (page.flags & ~4) | (page === pages.at(-1) ? 4 : 0)
    view.setUint32(18, i, true)
    view.setUint32(22, 0, true)
    view.setUint32(22, checksum(bytes), true)
    parts.push(bytes)
  }
  return { data: joinBytes(parts), from: secOf(shift), b: secOf((pages.at(-1) as Page).granule) }
}

type Read = ReturnType<typeof windowed>

async function pageAt(read: Read, at: number): Promise<Page | null> {
  const head = await read(at, 27 + 255)
  return head.length >= 27 && text4(head) === 'OggS' ? pageOf(head, at) : null
}

function pageOf(head: Uint8Array, at: number): Page {
  const view = viewOf(head)
  const segments = head[26] as number
  const body = head.subarray(27, 27 + segments).reduce((sum, length) => sum + length, 0)
  return {
    at,
    size: 27 + segments + body,
    flags: head[5] as number,
    granule: Number(view.getBigInt64(6, true)),
    serial: view.getUint32(14, true),
  }
}

/** The stream with the first sound: its header pages, its first page of sound, its rate, and how many samples a player
 *  leaves out at the start. */
async function beginning(read: Read) {
  const headers: Page[] = []
  let at = 0
  let page = await pageAt(read, at)
  while (page && page.granule <= 0) {
    headers.push(page)
    at += page.size
    page = await pageAt(read, at)
  }
  if (!page) throw new Error('未找到可识别的 OGG 音频流')
  const { serial } = page
  const own = headers.filter((header) => header.serial === serial)
  const [top] = own
  if (!top) throw new Error('OGG 音频流中没有有效音频页')
  const head = await read(top.at, top.size)
  const body = head.subarray(27 + (head[26] as number))
  const isVorbis = text4(body, 1) === 'vorb'
  return {
    headers: own,
    first: page,
    rate: (isVorbis && viewOf(body).getUint32(12, true)) || 48_000,
    skip: text4(body) === 'Opus' ? viewOf(body).getUint16(10, true) : 0,
  }
}

/** A place not far before the page with that position, and never after it. */
async function before(source: ClipSource, first: Page, granule: number) {
  let low = first.at
  let high = source.size
  while (high - low > WINDOW) {
    const middle = Math.floor((low + high) / 2)
    const page = pageFrom(await readBytes(source, middle, middle + PAGE_MAX + 27 + 255), middle, first.serial)
    if (page && page.granule < granule) low = page.at
    else high = middle
  }
  return low
}

/** The first page in the bytes that tells a position. */
function pageFrom(bytes: Uint8Array, start: number, serial: number) {
  for (let i = bytes.indexOf(0x4f); i >= 0 && i + 27 + 255 <= bytes.length; i = bytes.indexOf(0x4f, i + 1)) {
    if (text4(bytes, i) !== 'OggS' || bytes[i + 4] !== 0) continue
    const page = pageOf(bytes.subarray(i), start + i)
    if (page.serial === serial && page.granule !== NONE) return page
  }
  return null
}

const TABLE = Uint32Array.from({ length: 256 }, (_, i) => {
  let crc = i << 24
  for (let bit = 0; bit < 8; bit++) crc = (crc << 1) ^ (crc < 0 ? 0x04c11db7 : 0)
  return crc
})
function checksum(bytes: Uint8Array) {
  let crc = 0
  for (const byte of bytes) crc = (crc << 8) ^ (TABLE[(crc >>> 24) ^ byte] as number)
  return crc >>> 0
}
