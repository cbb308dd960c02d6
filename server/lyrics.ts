import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { LyricCandidate } from '../protocol/recognition'
import { few, queue } from './limits'
import type { Song, Songs } from './songs'

const MOST_CANDIDATES = 20
/** Files read at a time: the drive has songs to read too. */
const AT_ONCE = 8
/** No lyric is as long, bytes. */
const LONGEST = 1 << 20

interface Sheet {
  cid: string
  path: string
  title: string
  artist: string
  duration: number
  /** What a title is compared with. */
  keys: string[]
  /** All lines in one, to find the song by any of them. */
  lines: string
}

export type Lyrics = ReturnType<typeof createLyrics>

/** Old Chinese lyrics come in the national encoding, which is hardly ever valid UTF-8. */
function decode(bytes: Uint8Array): string {
  const [a, b] = bytes
  if ((a === 0xff && b === 0xfe) || (a === 0xfe && b === 0xff))
    return new TextDecoder(a === 0xff ? 'utf-16le' : 'utf-16be').decode(bytes)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder('gb18030').decode(bytes)
  }
}

/** Letters and digits of every script, in one form. */
export const plain = (text: string) =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, '')

const stem = (path: string) => path.replace(/\.\w+$/, '')
const fileName = (path: string) => stem(path).slice(path.lastIndexOf('/') + 1)

function sheetOf(path: string, text: string): Sheet {
  const tag = (name: string) => new RegExp(`^\\s*\\[${name}:([^\\]]*)\\]`, 'im').exec(text)?.[1]?.trim() ?? ''
  const [, minutes, seconds] = /^(\d+):(\d+(?:\.\d+)?)$/.exec(tag('length')) ?? []
  const title = tag('ti') || fileName(path)
  return {
    cid: createHash('sha256').update(path).digest('hex').slice(0, 12),
    path,
    title,
    artist: tag('ar'),
    duration: minutes ? Number(minutes) * 60 + Number(seconds) : 0,
    // A file is often named "artist - title", or the other way round.
    keys: [...new Set([title, fileName(path), ...fileName(path).split(' - ')].map(plain))].filter(Boolean),
    lines: sungIn(text),
  }
}

/** The words of a lyric without their times, as they are compared. */
export const sungIn = (lrc: string) => plain(lrc.replace(/\[[^\]]*\]|<[\d:.]+>/g, ''))

/** How well a title fits: 0 for not at all. */
function fit({ keys, artist, title }: Sheet, wanted: string, words: string[]) {
  if (keys.includes(wanted)) return 4
  if (keys.some((key) => key.startsWith(wanted) || (key.length > 1 && wanted.startsWith(key)))) return 3
  if (keys.some((key) => key.includes(wanted) || (key.length > 1 && wanted.includes(key)))) return 2
  const all = plain(title + artist) + keys.join(' ')
  return words.length && words.every((word) => all.includes(word)) ? 1 : 0
}

/** The LRC files below the music folder. */
export function createLyrics(songs: Songs) {
  let sheets = new Map<string, Sheet>()

  const read = async (path: string) => decode(await readFile(path))
  /** To be shown: not what a link has put in its place since. */
  const readOwn = async (path: string) => read(await songs.pathOf({ path }))

  /** Reads what is new. Whoever asks meanwhile waits, and finds it read. */
  const updating = queue()
  const update = () => updating(readNew)
  async function readNew() {
    await songs.update(true)
    const fresh = new Map<string, Sheet>()
    const reading = few(AT_ONCE)
    await Promise.all(
      songs.lyrics().map(async ({ path, mark, size }) => {
        const kept = sheets.get(mark)
        if (kept?.path === path) return fresh.set(mark, kept)
        const text = size < LONGEST && (await reading(() => read(join(songs.root, path))).catch(() => ''))
        return text && fresh.set(mark, sheetOf(path, text))
      }),
    )
    sheets = fresh
  }

  async function candidates(found: Sheet[]): Promise<LyricCandidate[]> {
    const list: LyricCandidate[] = []
    for (const { cid, path, title, artist, duration } of found.slice(0, MOST_CANDIDATES)) {
      const lrc = await readOwn(path).catch(() => '')
      if (lrc) list.push({ cid, title, artist, source: 'local', duration, recommended: !list.length, lrc })
    }
    return list
  }

  function ranked(text: string) {
    const wanted = plain(text)
    const words = text.split(/\s+/).map(plain).filter(Boolean)
    if (!wanted) return []
    return [...sheets.values()]
      .map((sheet) => ({ sheet, rank: fit(sheet, wanted, words) }))
      .filter(({ rank }) => rank)
      .sort((a, b) => b.rank - a.rank || (a.sheet.path < b.sheet.path ? -1 : 1))
      .map(({ sheet }) => sheet)
  }

  return {
    /** By title and artist; where none fits, by a line of the lyrics. Best first. */
    async search(text: string) {
      await update()
      const found = ranked(text)
      const line = plain(text)
      if (!found.length && line.length > 3)
        found.push(...[...sheets.values()].filter(({ lines }) => lines.includes(line)))
      return candidates(found)
    },
    /** Lyrics of a song of the library: the file beside it first, then those with its title. */
    async of(song: Song) {
      await update()
      const own = [...sheets.values()].filter(({ path }) => stem(path) === stem(song.path))
      return candidates([...new Set([...own, ...ranked(song.name)])])
    },
  }
}
