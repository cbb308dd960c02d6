import { features } from '../audio/features'
import { setText } from '../core/controls'
import { _plManual } from '../lyrics/clock'
import { _plCurLocks, covers } from '../lyrics/locks'
import { lyrics } from '../lyrics/lyric_state'
import { songTime } from '../playback/position'

/** Lyrics really play now. A song whose lyrics are locked to parts of it has none between them. */
export function _lyricsArePlaying() {
  if (features.source === 'player') {
    if (_plManual) return true
    const segments = _plCurLocks()?.segments
    if (segments?.length) {
      const now = songTime()
      return segments.some((seg) => covers(seg, now))
    }
  }
  return !!lyrics.title && lyrics.lines.length > 0
}

let shown: string | null = null

/** The pill at the top names the song whose lyric plays. */
export function paintNowPlaying() {
  const title = lyrics.hidden || !_lyricsArePlaying() ? '' : lyrics.title
  if (title === shown) return
  shown = title
  const pill = document.getElementById('nowPlaying')
  pill?.classList.toggle('show', !!title)
  const write = () => setText(pill?.querySelector('.np-title') ?? null, shown ?? '')
  // Emptied at once, the pill would shrink while it fades.
  if (title) write()
  else setTimeout(write, 400)
}
