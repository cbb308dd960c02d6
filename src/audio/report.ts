import { hooks } from '../core/hooks'
import { _rt } from './chain'
import { audioCtx } from './context'
import { _specSrc } from './spectrum_state'
import { wakeLockState } from './wake_lock'

export function startSoundReport() {
  hooks.reportSound = () => ({
    specSource: _specSrc,
    audioContext: audioCtx?.state ?? 'none',
    realtimeLinked: !!_rt,
    wakeLock: wakeLockState(),
  })
}
