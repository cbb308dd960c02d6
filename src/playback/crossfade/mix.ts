import { _rt } from '../../audio/chain'
import { playerAudio, release } from '../../audio/element'
import { event } from '../../core/events'
import { _plKey } from '../../songs/key'
import { currentKey, type PlaylistItem } from '../../songs/list'
import { letGo } from '../../storage/when_left'
import { type OldWay, ramp, type Tap } from './graph'

// The mix that is under way, for everyone who has to know of it. `crossfade` leads it.

export interface Mix {
  stage: 'prepare' | 'beat' | 'enter' | 'intro' | 'fade' | 'done'
  /** Titles of the old song and of the new one. */
  from: string
  to: string
  /** Seconds that are still waited for the beat, or have been for the new song. */
  wait: number
  /** Length of a beat in seconds, 0 when there is none to go by. */
  beat: number
  /** Seconds that the whole fade takes. */
  length: number
  /** 0 is all the old song, 1 all the new one. */
  ratio: number
  /** A finger holds it, or a tap has frozen it. */
  dragged: boolean
  frozen: boolean
}
export interface Running extends Mix {
  /** Plays the old song, whose key this is. */
  ghost: HTMLAudioElement
  key: string
  /** Has played it until now. */
  player: HTMLAudioElement
  ctx: BaseAudioContext
  nodes: OldWay
  tap: Tap | null
  /** Time of the audio clock at which `ratio` was set. */
  since: number
  /** A new song's source is in the player. */
  arrived: boolean
}
export let running: Running | null = null
export function setRunning(mix: Running | null) {
  running = mix
}
/** Null between mixes. */
export const currentMix = (): Readonly<Mix> | null => running
/** The mix is another one, went on or has ended. */
export const mixMoved = event('mixMoved')

export const crossfadeActive = () => !!running && running.stage !== 'prepare'

/** The mix has called for the next song, which is not there yet, or has failed: the old one sounds meanwhile. */
export const mixWaits = () =>
  crossfadeActive() && running?.stage !== 'beat' && !(running?.arrived && !playerAudio.error)

/** That song is what the mix waits for, and not the old one, tried once more. */
export const mixTakes = (item: PlaylistItem) =>
  mixWaits() && !(running?.key === currentKey() && running.key === _plKey(item))

const END_S = 0.06

/** Ends the mix at once, in whatever phase: the player's own song is heard alone. Does nothing without one. */
export function endMix() {
  const mix = running
  if (!mix) return
  running = null
  mix.tap?.end()
  if (_rt) ramp(_rt.main.gain, _rt.ctx, 1, END_S)
  const { ghost, nodes, ctx } = mix
  ramp(nodes.gain.gain, ctx, 0, END_S)
  setTimeout(
    () => {
      const { src, ...own } = nodes
      src.disconnect(own.gain)
      for (const node of Object.values(own)) node?.disconnect()
      letGo(mix.key)
      if (running) return // the next mix has the ghost already
      ghost.onerror = ghost.onloadedmetadata = null
      release(ghost)
    },
    END_S * 1000 + 40,
  )
  mixMoved()
}

/** The same; false when there is none. */
export function skipMix(): boolean {
  const runs = !!running
  endMix()
  return runs
}
