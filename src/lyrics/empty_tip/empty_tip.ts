const SHOWN_MS = 8000
let timer = 0

/** The notice that nobody has lyrics for the song; without a text it leaves. */
export function showEmptyTip(text = '') {
  const tip = document.getElementById('lyricsEmptyTip')
  if (!tip) return
  clearTimeout(timer)
  tip.textContent = text
  tip.hidden = !text
  if (text) timer = window.setTimeout(showEmptyTip, SHOWN_MS)
}
