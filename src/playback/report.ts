import { _rt } from '../audio/chain'
import { audioCtx } from '../audio/context'
import { playerAudio } from '../audio/element'
import { _specSrc } from '../audio/spectrum_mode'
import { hooks } from '../core/hooks'
import { _plIdx, currentItem } from '../songs/list'
import { wakeLockState } from './going_on/wake_lock'

/** What operators see of the player and its sound. */
export function startPlayerReport() {
  hooks.reportPlaying = () => ({
    playing: !playerAudio.paused && !playerAudio.ended,
    song: currentItem()?.name ?? '',
    spec: _specSrc,
  })
  hooks.reportPlayer = () => {
    const { paused, currentTime, readyState, src } = playerAudio
    return { index: _plIdx, paused, currentTime, readyState, src }
  }
  hooks.reportSound = () => ({
    specSource: _specSrc,
    audioContext: audioCtx?.state ?? 'none',
    realtimeLinked: !!_rt,
    wakeLock: wakeLockState(),
  })
}
