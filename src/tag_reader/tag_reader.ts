import '../platform/language'
import { parseBlob, selectCover } from 'music-metadata'
import { mended } from './mended'
import { canDraw, small } from './small'

// Reads the tags of files, in a thread of its own where the browser has one for it. Loaded with the first song that needs it.

export interface FileTags {
  t: string
  a: string
  al: string
  picture?: Blob
}

declare global {
  interface Window {
    zvTagReader?: typeof answer
  }
}

/** What the page sends to the thread, with a port for the answer. */
export interface Question {
  file: Blob
  /** Its picture is wanted too. */
  picture: boolean
}

/** The parser asks for a few bytes at a time, and each question costs far more than the bytes: it is answered out of
 *  larger pieces, the first of which mostly has all that is wanted. */
function inPieces(file: Blob, length: number, type = '') {
  let from = 0
  let piece = new Uint8Array()
  const read = async (start: number, end: number) => {
    if (start < from || end > from + piece.length) {
      piece = new Uint8Array(await file.slice(start, Math.max(end, start + length)).arrayBuffer())
      from = start
    }
    return piece.slice(start - from, end - from).buffer
  }
  const { size } = file
  const slice = (start: number, end: number) => ({ arrayBuffer: () => read(start, Math.min(end, size)) })
  return { size, type, slice } as unknown as Blob
}

async function readTags({ file, picture }: Question): Promise<FileTags> {
  const parse = (type?: string) =>
    parseBlob(inPieces(file, picture ? 1024 * 1024 : 64 * 1024, type), {
      duration: false,
      skipCovers: !picture,
    })
  // Names lie: many an .mp3 is none. The file's ending counts only where its bytes do not tell.
  const { common } = await parse().catch(() => parse(file.type))
  const cover = selectCover(common.picture)
  const type = /^image\/[a-z\d+.-]+$/i.test(cover?.format ?? '') ? cover?.format : 'image/jpeg'
  const whole = cover?.data.length && new Blob([new Uint8Array(cover.data)], { type })
  const shown = whole && canDraw ? await small(whole).catch(() => null) : whole
  const { title = '', artist = '', album = '' } = common
  const all = `\n${title}\n${artist}\n${album}`
  return {
    t: mended(title, all),
    a: mended(artist, all),
    al: mended(album, all),
    ...(shown && { picture: shown }),
  }
}

/** Null when the file cannot be read. */
const answer = (question: Question) => readTags(question).catch(() => null)

if (typeof document === 'undefined')
  addEventListener('message', async ({ data, ports: [port] }: MessageEvent<Question>) =>
    port?.postMessage(await answer(data)),
  )
else window.zvTagReader = answer
