import { chainChanged } from '../audio/chain'
import { audioCtx, ensureAudioCtx } from '../audio/context'
import { features, sourceChanged } from '../audio/features'
import { _plEnsureRealtime } from '../audio/link'
import { glide, QUICK, volumeChanged } from '../audio/output'
import { heardNode, linkSong } from '../audio/tap'
import { sleepLevel } from '../playback/by_itself/sleep'

/** The player's way into the graph may have been given up meanwhile: so often it is looked at, ms. */
const CHECK_MS = 3000

export interface Tap {
  /** The sound for a recorder, at its full level whatever the volume here; only the sleep timer fades it, too. */
  tracks(): MediaStreamTrack[]
  end(): void
}

/** Hears along with whatever sounds: the player's chain, whenever one is built, or the microphone. `renewed`: the sound
 *  comes by other tracks now, and a recorder has to begin anew. Rejects when there is none. */
export async function startTap(renewed: () => void): Promise<Tap> {
  let isLinked = false
  try {
    isLinked = await linkSong()
    ensureAudioCtx()
  } catch {}
  if (!heardNode()) throw new Error('音频图未就绪，请先播放一首歌')
  if (!isLinked) throw new Error('实时音频链建立失败，请刷新页面再试')

  let from: AudioNode | null = null
  let out: MediaStreamAudioDestinationNode | null = null
  let level: GainNode | null = null
  const release = () => {
    try {
      if (level) from?.disconnect(level)
    } catch {
      // It has left the graph by itself.
    }
  }
  function connect() {
    const next = heardNode()
    if (!next || next === from) return
    release()
    const { context } = next
    const isOther = out?.context !== context
    if (isOther || !level) {
      out = (context as AudioContext).createMediaStreamDestination()
      level = new GainNode(context, { gain: sleepLevel() })
      level.connect(out)
    }
    next.connect(level)
    const before = from
    from = next
    if (before && isOther) renewed()
  }
  connect()
  const timer = setInterval(() => {
    if (features.source === 'player') _plEnsureRealtime()
    if (!audioCtx) ensureAudioCtx()
    connect()
  }, CHECK_MS)
  const fade = () => level && glide(level, sleepLevel(), QUICK)
  const offs = [chainChanged.on(connect), sourceChanged.on(connect), volumeChanged.on(fade)]
  return {
    tracks: () => out?.stream.getAudioTracks() ?? [],
    end() {
      clearInterval(timer)
      for (const off of offs) off()
      release()
    },
  }
}
