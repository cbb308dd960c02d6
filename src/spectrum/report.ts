import { _rt } from '../audio/chain'
import { audioCtx } from '../audio/context'
import { hooks } from '../core/hooks'
import { wakeLockState } from '../playback/wake_lock'
import { _specSrc } from './state'

export function startSoundReport() {
  hooks.reportSound = () => ({
    specSource: _specSrc,
    audioContext: audioCtx?.state ?? 'none',
    realtimeLinked: !!_rt,
    wakeLock: wakeLockState(),
  })
}
