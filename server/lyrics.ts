import type { LyricCandidate } from '../protocol/recognition'
import type { Reader } from './jobs'
import { few, queue } from './limits'
import { partsOf, plain, type Sheet, stem } from './reading'
import type { Song } from './song'
import type { Songs } from './songs'

const MOST_CANDIDATES = 20
/** Files read in one go. Looks at the folder come between. */
const AT_ONCE = 50
/** No lyric is as long, bytes. */
const LONGEST = 1 << 20

export type Lyrics = ReturnType<typeof createLyrics>

/** How well a title fits: 0 for not at all. */
function fit({ keys, artist, title }: Sheet, wanted: string, words: string[]) {
  if (keys.includes(wanted)) return 4
  if (keys.some((key) => key.startsWith(wanted) || (key.length > 1 && wanted.startsWith(key)))) return 3
  if (keys.some((key) => key.includes(wanted) || (key.length > 1 && wanted.includes(key)))) return 2
  const all = plain(title + artist) + keys.join(' ')
  return words.length && words.every((word) => all.includes(word)) ? 1 : 0
}

/** Whether these parts name the same song: one of the two may lack the artist, or name others beside him. */
function isSame(one: string[], other: string[]) {
  const [less, more] = one.length < other.length ? [one, other] : [other, one]
  const isWithin = (part: string) => more.some((wider) => wider.includes(part) || part.includes(wider))
  return less.some((part) => more.includes(part)) && less.every(isWithin)
}

/** The LRC files below the music folder. */
export function createLyrics(songs: Songs, read: Reader) {
  let sheets = new Map<string, Sheet>()
  /** The files as they were when they were read. */
  const marks = new WeakMap<Sheet, string>()

  /** Reads what is new. Whoever asks meanwhile waits, and finds it read. */
  const updating = queue()
  const update = () => updating(readNew)
  async function readNew() {
    await songs.update(true)
    const fresh = new Map<string, Sheet>()
    const missing: { path: string; mark: string }[] = []
    for (const { path, mark, size } of songs.lyrics()) {
      const kept = sheets.get(path)
      if (kept && marks.get(kept) === mark) fresh.set(path, kept)
      else if (size < LONGEST) missing.push({ path, mark })
    }
    for (let i = 0; i < missing.length; i += AT_ONCE) {
      const some = missing.slice(i, i + AT_ONCE)
      const made = await read(
        'sheets',
        songs.root,
        some.map(({ path }) => path),
      )
      for (const [j, sheet] of made.entries()) {
        if (!sheet) continue
        marks.set(sheet, some[j]?.mark ?? '')
        fresh.set(sheet.path, sheet)
      }
    }
    sheets = fresh
  }

  /** Anybody may search, and the texts of a thousand searches at once would fill the memory. */
  const atOnce = few(4)
  const candidates = (found: Sheet[]) =>
    atOnce(async () => {
      const best = found.slice(0, MOST_CANDIDATES)
      const paths = best.map(({ path }) => path)
      const texts = await read('texts', songs.root, paths)
      const list: LyricCandidate[] = []
      for (const [i, { cid, title, artist, duration }] of best.entries()) {
        const lrc = texts[i]
        if (lrc) list.push({ cid, title, artist, source: 'local', duration, recommended: !list.length, lrc })
      }
      return list
    })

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
    /** Reads them before somebody asks. */
    prepare: update,
    /** By title and artist; where none fits, by a line of the lyrics. Best first. */
    async search(text: string) {
      await update()
      const found = ranked(text)
      const line = plain(text)
      if (!found.length && line.length > 3)
        found.push(...[...sheets.values()].filter(({ lines }) => lines.includes(line)))
      return candidates(found)
    },
    /** Lyrics of a song of the library: the file beside it first, then those with its title. They are shown without a
     *  question, so those that only resemble it stay away. */
    async of(song: Song) {
      await update()
      const parts = partsOf(song.name)
      const own = [...sheets.values()].filter(({ path }) => stem(path) === stem(song.path))
      const titled = ranked(song.name).filter(({ names }) => names.some((name) => isSame(name, parts)))
      return candidates([...new Set([...own, ...titled])])
    },
  }
}
