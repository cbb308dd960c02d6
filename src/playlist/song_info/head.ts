import { part } from '../../core/markup'
import { _plCover, type Song } from '../row'

/** The song's cover beside the card's heading, and its light behind them. */
export function headWithCover(card: HTMLElement, song: Song) {
  const heading = part('h2', card)
  const head = document.createElement('div')
  head.className = 'ask-song'
  const glow = _plCover(song, false, false)
  glow.classList.add('ask-glow')
  heading.replaceWith(head)
  head.append(glow, _plCover(song, false, false), heading)
}
