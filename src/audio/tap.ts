import { _rt } from './chain'
import { analyser, ctxResumed } from './context'
import { features } from './features'
import { _plEnsureRealtime, _plFreshAudioCtx } from './link'
import { _applyVolume } from './output'

// For whoever hears along: the MilkDrop visual and live broadcasts.

/** What sounds now, before night mode, loudness and volume. Silent while the player has no chain. */
export const heardNode = () => (features.source === 'player' && _rt?.an) || analyser

/** Takes the player's song into the audio graph. False when the browser refuses. */
export async function linkSong(): Promise<boolean> {
  await ctxResumed()
  if (features.source !== 'player' || _rt) return true
  let linked = _plEnsureRealtime()
  if (!linked && _plFreshAudioCtx()) {
    await ctxResumed()
    linked = _plEnsureRealtime()
  }
  _applyVolume()
  return linked
}
