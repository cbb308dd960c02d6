import { part } from '../../core/markup'
import { lyricTitleChanged } from '../../render/now_playing'

const FADE_MS = 400

/** The pill at the top names the song whose lyric plays. */
export function startNowPlaying() {
  const pill = part('#nowPlaying')
  const text = part('.np-title', pill)
  let fading = 0
  lyricTitleChanged.on((title) => {
    clearTimeout(fading)
    pill.classList.toggle('show', !!title)
    // Emptied at once, the pill would shrink while it fades.
    if (title) text.textContent = title
    else fading = window.setTimeout(() => text.replaceChildren(), FADE_MS)
  })
}
