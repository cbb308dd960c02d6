import { parseBlob, selectCover } from 'music-metadata'

// Reads the tags of a file. A script of its own, which loads with the first song that needs it.

export interface FileTags {
  title: string
  artist: string
  album: string
  picture?: Blob
}

declare global {
  interface Window {
    zvTagReader?: typeof readTags
  }
}

/** Tags of old files say nothing about their alphabet, and come as if each byte were a letter: "ÇçÌì" is 晴天. */
export function mended(text = '') {
  const bytes = Uint8Array.from(text, (sign) => sign.charCodeAt(0))
  const pairs = /[\x80-\xff]/.test(text) && /^(?:[\0-\x7f]|[\x80-\xff]{2})*$/.test(text)
  if (!pairs) return text.trim()
  try {
    return new TextDecoder('gbk', { fatal: true }).decode(bytes).trim()
  } catch {
    return text.trim()
  }
}

const PIECE = 1024 * 1024

/** The parser asks for a few bytes at a time, and each question costs far more than the bytes: it is answered out of
 *  larger pieces, the first of which mostly has the cover too. */
function inPieces(file: Blob) {
  let from = 0
  let piece = new Uint8Array()
  const read = async (start: number, end: number) => {
    if (start < from || end > from + piece.length) {
      piece = new Uint8Array(await file.slice(start, Math.max(end, start + PIECE)).arrayBuffer())
      from = start
    }
    return piece.slice(start - from, end - from).buffer
  }
  const { size, type } = file
  const slice = (start: number, end: number) => ({ arrayBuffer: () => read(start, Math.min(end, size)) })
  return { size, type, slice } as unknown as Blob
}

async function readTags(file: Blob): Promise<FileTags> {
  const { common } = await parseBlob(inPieces(file), { duration: false })
  const { title, artist, album, picture } = common
  const cover = selectCover(picture)
  const type = /^image\/[a-z\d+.-]+$/i.test(cover?.format ?? '') ? cover?.format : 'image/jpeg'
  return {
    title: mended(title),
    artist: mended(artist),
    album: mended(album),
    ...(cover?.data.length && { picture: new Blob([new Uint8Array(cover.data)], { type }) }),
  }
}

window.zvTagReader = readTags
