import { onPlayer, playerAudio } from '../../audio/element'

declare global {
  interface AndroidBridge {
    /** While it is true the shell keeps the app alive in the background. */
    setPlaying(on: boolean): void
  }
}

/** A pause that lasts no longer is a change of songs. */
const PAUSE_MS = 1200

/** Tells the Android shell whether music plays. */
export function startNativeKeep() {
  let told = false
  let timer = 0
  const tell = (on: boolean) => {
    if (on === told) return
    told = on
    window.zvAndroid?.setPlaying?.(on)
  }
  onPlayer('play', () => {
    clearTimeout(timer)
    tell(true)
  })
  onPlayer('pause', () => {
    clearTimeout(timer)
    timer = window.setTimeout(() => {
      const { paused, ended, currentTime } = playerAudio
      if (paused || ended || !currentTime) tell(false)
    }, PAUSE_MS)
  })
}
