/*
 * Switches between the microphone and the player as the source of sound, and sets the source or
 * link at the start.
 */
import { playerAudio } from '../../audio/element'
import { setSource } from '../../audio/features'
import { startMicMode, stopAudio } from '../../audio/microphone'
import { CLOUD_MODE } from '../../core/server/api_base'
import { setStatus } from '../../core/status/status'
import { _plPause, isPlaying } from '../../playback/fades'
import { _plResume } from '../../playback/going_on/resume'
import { _plItems, currentItem } from '../../songs/list'
import { clearLyrics } from '../apply'
import { closeLink, connectWS } from '../link'

/** The picture follows what the microphone hears. */
export async function useMicrophone() {
  // Comes first, so that without a microphone the source, link and lyric stay as they were.
  if (!(await startMicMode())) return // the song plays on
  setSource('mic')
  if (!playerAudio.paused) _plPause()
  closeLink()
  clearLyrics()
  setStatus('● 麦克风已开启')
}

/** The picture follows the songs. */
export function usePlayer() {
  // With an empty list it returns before the microphone is stopped.
  if (!_plItems.length) return setStatus('⚠️ 曲库还没有歌，先点「＋ 添加本地歌曲」导入')
  stopAudio()
  setSource('player')
  // A current song that already plays needs no resuming.
  if (currentItem() && isPlaying()) return
  _plResume()
}

export function startSourceControl() {
  if (CLOUD_MODE) {
    setSource('mic')
    setStatus('☁️ 云端模式 · 点「🎵 识别歌曲」授权麦克风，音乐播放十几秒后即可识别')
  } else connectWS()
}
