import { liesReady, playerAudio, playsStored, takeOver } from '../audio/element'
import { layNext } from '../audio/link'
import { clamp } from '../core/text'

// A stretch that repeats keeps its beat: a seek would leave a hole each time, so a second element waits at the
// beginning, and the two take turns. Times are seconds of the loaded source.

/** The turns follow the page's clock as long as the player is that near to it: so no delay adds up. */
const SLIP_S = 0.15
const MOST_LEAD_S = 0.15

/** When the stretch that sounds is over, by the page's clock; 0 when only the player knows. */
let due = 0
/** Seconds from a start until it is heard, as learnt from the turns before. */
let lead = 0.02

const now = () => performance.now() / 1000
const byPlayer = (end: number) => (end - playerAudio.currentTime) / (playerAudio.playbackRate || 1)

/** Seconds until the stretch is over. */
function left(end: number) {
  const rest = byPlayer(end)
  const onBeat = due - now()
  return Math.abs(rest - onBeat) < SLIP_S ? onBeat : rest
}

/** The second element, once it is ready there; until then it is sent there. */
function waiting(begin: number): HTMLAudioElement | null {
  if (!playsStored()) return null // two must never fetch the same song
  const el = layNext(playerAudio.src)
  if (!el?.paused || !el.readyState || el.seeking) return null
  if (Math.abs(el.currentTime - begin) > 0.001) el.currentTime = begin
  return !el.seeking && liesReady() ? el : null
}

/** Seconds until the turn must be taken; null when there is nobody to take it. */
export const untilTurn = (begin: number, end: number) => (waiting(begin) ? left(end) - lead : null)

/** The stretch begins anew in the other element, while this one plays its last moment. */
export function takeTurn(begin: number, end: number): boolean {
  const old = playerAudio
  const rest = left(end)
  const late = byPlayer(end) - rest
  if (!takeOver(old.src)) return false
  lead = clamp(lead + late / 2, 0, MOST_LEAD_S)
  due = now() + rest + (end - begin) / (playerAudio.playbackRate || 1)
  playerAudio.play().catch(() => {})
  setTimeout(() => old !== playerAudio && old.pause(), rest * 1000)
  return true
}
