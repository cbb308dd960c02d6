import { event } from '../../core/events'
import { storedFlag, storeFlag } from '../../core/store'
import { closeAllList } from '../all_list/all_list'
import { setLyrics } from '../lyric_state'

const KEY = 'zv_lyrics_hidden'

/** The lyrics were shown or hidden: their switch is to be painted. */
export const _lyricsSwSync = event('_lyricsSwSync')

/** Only the display stops: lines, choices and locks stay. */
export function showLyrics(on: boolean) {
  storeFlag(KEY, !on)
  setLyrics({ hidden: !on })
  _lyricsSwSync()
  if (!on) closeAllList()
}

export function startLyricsSwitch() {
  setLyrics({ hidden: storedFlag(KEY) })
}
