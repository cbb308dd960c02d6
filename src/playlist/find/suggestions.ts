/*
 * Turns typed text into at most eight songs followed by at most three artists. A song counts only
 * when its title and artist together hold every typed word, and only such a song can bring in its
 * artist. The searchable texts come ready-made from songText.
 */
import { plain } from '../../core/text'
import type { OnlineItem } from '../../online/rows'
import type { PlaylistItem } from '../../songs/list'
import { finder, songText } from './song_text'

const SONGS = 8
const ARTISTS = 3

export interface Suggestion {
  name: string
  kind: 'song' | 'artist'
  /** The song's artist. */
  art?: string
}

/** What a text could mean: songs, first those whose title is the text or begins with it, then artists. */
export function _sugBuild(text: string, songs: Iterable<PlaylistItem | OnlineItem>): Suggestion[] {
  const query = plain(text.trim())
  if (!query) return []
  const hit = finder(query.split(/\s+/))
  const seen = new Set<string>()
  const artists = new Map<string, Suggestion>()
  const [exact, begins, rest]: Suggestion[][] = [[], [], []]
  for (const song of songs) {
    const { title, artist, name, by, lower } = songText(song)
    if (!title || !hit(name)) continue
    if (artist && artists.size < ARTISTS && !artists.has(by.plain) && hit(by))
      artists.set(by.plain, { name: artist, kind: 'artist' })
    const group = lower === query ? exact : lower.startsWith(query) ? begins : rest
    const key = `${lower}|${by.plain}`
    // Each group has its own limit and the loop goes through all songs, so an exact title still
    // leads when it comes after eight looser matches.
    if (!group || group.length >= SONGS || seen.has(key)) continue
    seen.add(key)
    group.push({ name: title, art: artist, kind: 'song' })
  }
  return [...[exact, begins, rest].flatMap((group) => group ?? []).slice(0, SONGS), ...artists.values()]
}
