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

async function readTags(file: Blob): Promise<FileTags> {
  const { common } = await parseBlob(file, { duration: false })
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
