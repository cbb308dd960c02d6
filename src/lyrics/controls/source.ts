import { playerAudio } from '../../audio/element'
import { features, type Source, setSource, sourceChanged } from '../../audio/features'
import { startMicMode, stopAudio } from '../../audio/microphone'
import { showRows } from '../../core/controls'
import { CLOUD_MODE } from '../../core/server/api_base'
import { setStatus } from '../../core/status/status'
import { _plPause, isPlaying } from '../../playback/fades'
import { _plResume } from '../../playback/resume'
import { _plItems, currentItem } from '../../songs/list'
import { clearLyrics } from '../apply'
import { closeLink, connectWS } from '../link'

const buttons = () => document.querySelectorAll<HTMLElement>('#sourceSeg [data-source]')

/** Which sound the picture follows; the computer's own has no button. */
function _setSourceUI(source: Source) {
  for (const button of buttons()) {
    const chosen = button.dataset.source === source
    button.classList.toggle('active', chosen)
    button.setAttribute('aria-pressed', String(chosen))
  }
}

function useMicrophone() {
  setSource('mic')
  if (!playerAudio.paused) _plPause()
  stopAudio()
  closeLink()
  clearLyrics()
  startMicMode()
  setStatus('● 麦克风已开启')
}

function usePlayer() {
  if (!_plItems.length) return setStatus('⚠️ 曲库还没有歌，先点「＋ 添加本地歌曲」导入')
  stopAudio()
  setSource('player')
  if (currentItem() && isPlaying()) return
  _plResume()
}

export function startSourceControl() {
  sourceChanged.on(_setSourceUI)
  for (const button of buttons()) button.onclick = button.dataset.source === 'mic' ? useMicrophone : usePlayer
  showRows('sourceRow')

  if (CLOUD_MODE) {
    setSource('mic')
    setStatus('☁️ 云端模式 · 点「🎵 识别歌曲」授权麦克风，音乐播放十几秒后即可识别')
  } else connectWS()
  _setSourceUI(features.source)
}
