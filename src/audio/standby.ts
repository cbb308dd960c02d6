import { sounds } from '../core/every'
import { hooks } from '../core/hooks'
import { _isIOS, isComputer } from '../core/platform/platform'
import { _rt } from './chain'
import { audioCtx, contextRuns, contextStops, wakeAudioCtx } from './context'
import { micStream } from './microphone'

/** A context that runs keeps the way to the loudspeakers open, and the processor awake, also when nothing sounds: so
 *  long after the last sound or touch it stops, ms. */
const QUIET_MS = 60_000

/** Touches wake it, and so does every start: before the first note, since the element waits for it. Not on iPhones,
 *  which may let it run again only within a touch, and not on hidden phones, where `background` watches it. */
export function startStandby() {
  if (_isIOS) return
  let timer = 0
  const look = () => {
    clearTimeout(timer)
    if (audioCtx?.state === 'running' && !sounds()) timer = window.setTimeout(stop, QUIET_MS)
  }
  const stop = () => {
    if (micStream || hooks.liveCapture?.()) return look()
    if (isComputer || !document.hidden) audioCtx?.suspend().catch(() => {})
  }
  const play = () => {
    clearTimeout(timer)
    if (_rt) wakeAudioCtx()
  }
  contextRuns.on(look)
  contextStops.on(() => {
    // After the computer has slept, or when the song began in that very moment.
    if (_rt && sounds() && (isComputer || !document.hidden)) wakeAudioCtx()
  })
  document.addEventListener('play', play, true)
  document.addEventListener('pause', look, true)
  document.addEventListener('visibilitychange', look)
}
