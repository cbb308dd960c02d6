import { setText } from '../core/controls'
import { lyrics } from '../lyrics/lyric_state'

/** Lyrics really play now. */
export const _lyricsArePlaying = () => !!lyrics.title && lyrics.lines.length > 0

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
