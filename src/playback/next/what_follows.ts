import { _plRepeatOne } from '../../songs/list'
import { abActive } from '../by_itself/ab_loop'
import { sleepEndsHere } from '../by_itself/sleep'
import { mixWaits } from '../crossfade/mix'

/** What follows the current song when it has played to its end: the next one, the same one again, the beginning of its
 *  loop, or nothing. Whoever leads on from a song, or prepares that, asks here. */
export function whatFollows(): 'next' | 'again' | 'loop' | 'stop' {
  if (mixWaits()) return 'stop' // the next song was called for already
  if (abActive()) return 'loop'
  if (sleepEndsHere()) return 'stop'
  return _plRepeatOne ? 'again' : 'next'
}
