import { _rt } from '../audio/chain'
import { audioCtx } from '../audio/context'
import { _specSrc } from '../audio/spectrum_mode'
import { hooks } from '../core/hooks'
import { wakeLockState } from '../playback/wake_lock'

export function startSoundReport() {
  hooks.reportSound = () => ({
    specSource: _specSrc,
    audioContext: audioCtx?.state ?? 'none',
    realtimeLinked: !!_rt,
    wakeLock: wakeLockState(),
  })
}
