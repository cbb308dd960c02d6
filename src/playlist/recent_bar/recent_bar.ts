import { paintChosen } from '../../core/controls'
import { _zvDialog } from '../../core/dialog/dialog'
import { copyOf, part } from '../../core/markup'
import { setStatus } from '../../core/status/status'
import {
  _zvCountSetMode,
  _zvPlayCounts,
  _zvRecentMode,
  clearPlayCounts,
} from '../../playback/heard/statistics'
import { _plRecentKeys, setRecent } from '../../songs/favourites'

/** The tools above the recent plays: newest first or most played first, and an end to the record. */
export function recentBar() {
  const bar = copyOf('plRecentMarkup')
  for (const button of bar.querySelectorAll<HTMLElement>('[data-mode]')) {
    const mode = button.dataset.mode as string
    paintChosen(button, mode === _zvRecentMode)
    button.onclick = () => mode !== _zvRecentMode && _zvCountSetMode(mode)
  }
  part('.plist-tool-clear', bar).onclick = _plRecentClearAsk
  return bar
}

function _plRecentClearAsk() {
  if (!_plRecentKeys.length && !Object.keys(_zvPlayCounts).length)
    return setStatus('● 还没有播放记录，不用清')
  _zvDialog(
    '🧹 清空播放记录？',
    `会清掉「最近」的 ${_plRecentKeys.length} 首记录，以及「最常」和播放统计里的次数。\n\n` +
      '歌单、喜欢、歌曲文件都不会动；正在播放的歌也不受影响。',
    ['清空记录', '取消'],
    [_plRecentClearNow],
  )
}

function _plRecentClearNow() {
  setRecent([])
  clearPlayCounts()
  setStatus('● 播放记录已清空（歌单、收藏未动）')
}
