import { idle } from '../../core/pauses'
import { _zvPyReady, typedAs } from '../../core/pinyin/pinyin'
import { plain } from '../../core/text'
import type { OnlineItem } from '../../online/rows'
import type { PlaylistItem } from '../../songs/list'
import { _plItems } from '../../songs/list'
import { _zvArtist, _zvTag, _zvTitle, type SongTags, tagsRevision } from '../../songs/tags'
import { _plLibReady } from '../../storage/library_ready'
import { _plQueryTokens } from '../list_state'

// Every letter that the user types goes through all songs, so what is searched is made once for each of them.

type Song = PlaylistItem | OnlineItem

/** A text in lower case and without accents, and with it, once it is needed, the ways to type it. */
interface Text {
  plain: string
  typed?: string
}
const text = (...parts: unknown[]): Text => ({
  plain: plain(parts.map((part) => part ?? '').join(' ')),
})

/** What is known of one song. */
interface SongText {
  /** As shown. */
  title: string
  artist: string
  /** The title in lower case and without accents. */
  lower: string
  /** Everything that the list finds it by. */
  all: Text
  /** Title and artist: what suggestions are found by. */
  name: Text
  by: Text
}

const known = new WeakMap<Song, { revision: number; tag: SongTags | null; is: SongText }>()

export function songText(song: Song): SongText {
  const had = known.get(song)
  if (had?.revision === tagsRevision) return had.is
  const tag = _zvTag(song)
  if (had && had.tag === tag) {
    had.revision = tagsRevision
    return had.is
  }
  const { name, artist, album, fname } = song as Song & Partial<Record<'artist' | 'album' | 'fname', string>>
  const title = _zvTitle(song).trim()
  const singer = _zvArtist(song).trim()
  const is = {
    title,
    artist: singer,
    lower: plain(title),
    all: text(name, artist, album, fname, title, singer, tag?.al),
    name: text(title, singer),
    by: text(singer),
  }
  known.set(song, { revision: tagsRevision, tag, is })
  return is
}

/** The text itself, and what it is typed as. No word reaches across the lines. */
function typed(one: Text) {
  one.typed ??= `${one.plain}\n${typedAs(one.plain)}`
  return one.typed
}

/** Tells whether a text holds every one of these words, plainly or, from two letters on, as pinyin. */
export function finder(words: readonly string[]) {
  const asPinyin = words.map((word) => /^[a-z0-9]{2,}$/.test(word) && _zvPyReady())
  return (one: Text) => {
    for (let i = 0; i < words.length; i++)
      if (!(asPinyin[i] ? typed(one) : one.plain).includes(words[i] as string)) return false
    return true
  }
}

/** The rows that the search finds, in their order. */
export function _plFilter<T extends { it: Song }>(rows: readonly T[]): readonly T[] {
  const words = _plQueryTokens()
  if (!words.length) return rows
  const hit = finder(words)
  return rows.filter(({ it }) => hit(songText(it).all))
}

const FIRST_MS = 6000
const STEP = 120

/** Works out the pinyin of all songs in idle time, so that the first search need not. */
export async function startSongText() {
  await _plLibReady
  await new Promise((resolve) => setTimeout(resolve, FIRST_MS))
  const hit = finder(['aa'])
  for (let at = 0; at < _plItems.length; at += STEP) {
    await idle(2000)
    for (const song of _plItems.slice(at, at + STEP)) {
      const { all, name } = songText(song)
      hit(all)
      hit(name)
    }
  }
}
