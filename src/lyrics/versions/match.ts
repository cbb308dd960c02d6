import type { LyricCandidate } from '../../../protocol/recognition'
import { event } from '../../core/events'

/** The lyrics that were found for a song, to choose from. */
interface LyricMatch {
  /** The desktop program's name for the list; empty when it came over HTTP. */
  readonly token: string
  readonly cands: readonly LyricCandidate[]
  /** The version picked last, at first the recommended one. */
  readonly selCid: string | null
  readonly songTitle: string
  readonly songArtist: string
}
const NONE: LyricMatch = { token: '', cands: [], selCid: null, songTitle: '', songArtist: '' }
export let _match = NONE

export const matchChanged = event('matchChanged')

/** Without a match there is nothing to choose from. */
export function setMatch(match = NONE) {
  _match = match
  matchChanged()
}
