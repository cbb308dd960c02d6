import { paintSwitch, showRows } from '../../core/controls'
import { setStatus } from '../../core/status/status'
import { storedFlag, storeFlag } from '../../core/store'
import { closeAllList } from '../all_list/all_list'
import { lyrics, setLyrics } from '../lyric_state'

const KEY = 'zv_lyrics_hidden'
const button = () => document.getElementById('lyricsOnOffBtn')

const _lyricsSwSync = () => paintSwitch(button(), !lyrics.hidden)

/** Only the display stops: lines, choices and locks stay. */
function _onLyricsSwitchClick() {
  const hidden = !lyrics.hidden
  storeFlag(KEY, hidden)
  setLyrics({ hidden })
  _lyricsSwSync()
  if (hidden) closeAllList()
  setStatus(
    hidden ? '🔇 歌词已关闭（记录保留，点「歌词 开」随时恢复）' : '🎤 歌词已开启，按当前播放位置精确对齐',
  )
}

export function startLyricsSwitch() {
  setLyrics({ hidden: storedFlag(KEY) })
  _lyricsSwSync()
  const el = button()
  if (el) el.onclick = _onLyricsSwitchClick
  showRows('lyricsOnOffRow')
}
