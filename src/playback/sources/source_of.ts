import type { PlaylistItem } from '../../songs/list'
import { fromLibrary } from './library'
import { part } from './part'
import { forgetCut, inPieces } from './pieces'
import type { Source } from './source'
import { whole } from './whole'
import { mayStreamAgain, streamed, streams } from './worker'

/** The way in which the song reaches the player now. Its bytes are in reach: `play` has seen to that. */
export function sourceOf(item: PlaylistItem): Source {
  const { file, partial, oid, url = '' } = item
  const stored = streams(item) ? streamed(item) : file ? (inPieces(item) ?? whole(item)) : null
  if (partial && oid) return part(item, stored ?? whole(item))
  return stored ?? (/^https?:/i.test(url) ? fromLibrary(item) : whole(item))
}

/** The song has other bytes now: what was learnt about the old ones counts no more. */
export function forgetWays(item: PlaylistItem) {
  forgetCut(item)
  mayStreamAgain(item)
}
