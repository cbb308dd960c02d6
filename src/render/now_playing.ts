import { features } from '../audio/features'
import { event } from '../core/events'
import { ruler } from '../lyrics/clock'
import { _plCurLocks, covers } from '../lyrics/locks'
import { lyrics } from '../lyrics/lyric_state'
import { songTime } from '../playback/position'

/** Lyrics really play now. A song whose lyrics are locked to parts of it has none between them. */
export function _lyricsArePlaying() {
  if (features.source === 'player') {
    if (ruler?.by === 'user') return true
    const segments = _plCurLocks()?.segments
    if (segments?.length) {
      const now = songTime()
      return segments.some((seg) => covers(seg, now))
    }
  }
  return !!lyrics.title && lyrics.lines.length > 0
}

let shown = ''
/** Another lyric plays: its title, empty for none. */
export const lyricTitleChanged = event<string>('lyricTitleChanged')

/** Asked in every drawn frame. */
export function followLyricTitle() {
  const title = lyrics.hidden || !_lyricsArePlaying() ? '' : lyrics.title
  if (title === shown) return
  shown = title
  lyricTitleChanged(title)
}
