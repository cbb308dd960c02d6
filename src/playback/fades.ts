import { onPlayer, playerAudio } from '../audio/element'
import { _zvFadeArmIn, _zvFadeRunIn, _zvVolume, chainVolume, fadeOutput, isMuted } from '../audio/output'
import { crossfadeActive, endMix } from './crossfade/mix'
import { silentFor, waitsForLibrary } from './going_on/interrupted'
import { _plSyncPlayUi } from './player'
import { withdrawRequests } from './request'

// A pause fades out before it pauses. From then on the output is held at 0 until the next start, which fades in.
// The fades of a song switch are in audio/output; whichever comes last wins.

const _ZV_FADE_PAUSE_MS = 180
const _ZV_FADE_PLAY_MS = 240

/** The pause that waits for its fade. */
let pausing = 0

/** Its value; null when the element plays without the graph. */
export const _zvGainNow = () => chainVolume()?.gain.value ?? null

/** The soft pause: the sound fades out, if there is any, then the element pauses. */
export function _plPause() {
  endMix()
  silentFor('user')
  withdrawRequests()
  const el = playerAudio
  clearTimeout(pausing)
  pausing = 0
  if (el.paused || el.ended || isMuted()) el.pause()
  else {
    pausing = window.setTimeout(finishPause, _ZV_FADE_PAUSE_MS + 10)
    fadeOutput(0, _ZV_FADE_PAUSE_MS / 1000)
  }
  _plSyncPlayUi(false)
}

function finishPause() {
  pausing = 0
  playerAudio.pause() // it may have been replaced meanwhile
}

/** A start during the fade of a pause: the song plays on. True when there was such a pause. Only starts call this; the
 *  element's "playing" comes after every seek and stall too, and must not undo what the user asked for. */
export function keepPlaying(): boolean {
  if (!pausing) return false
  clearTimeout(pausing)
  pausing = 0
  fadeOutput(_zvVolume, _ZV_FADE_PLAY_MS / 1000)
  return true
}

/** A pause is fading out. */
export const isPausing = () => !!pausing
/** What the icons say, and so what a press of the play button ends. The element still runs while a pause fades,
 *  and stands while its song waits for a library. */
export const isPlaying = () => waitsForLibrary || (!playerAudio.paused && !pausing)

export function startFades() {
  const hold = (el: HTMLMediaElement) => {
    // Something else may sound by now, and go on through the same output.
    if (el.paused && !crossfadeActive()) _zvFadeArmIn()
  }
  onPlayer('pause', hold)
  onPlayer('ended', hold)
  const open = (el: HTMLMediaElement) => {
    if (!pausing && !el.paused) _zvFadeRunIn()
  }
  onPlayer('playing', open)
  onPlayer('seeked', open) // not every browser says "playing" after it
}
