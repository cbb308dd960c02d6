import { liesReady, playerAudio, playsStored, takeOver } from '../../audio/element'
import { layNext } from '../../audio/link'
import { clamp } from '../../core/text'

// A stretch that repeats keeps its beat: a seek would leave a hole each time, so a second element waits at the
// beginning, and the two take turns. Times are seconds of the loaded source.

/** The turns follow the page's clock as long as the player is that near to it: so no delay adds up, not even one of a
 *  busy page. Beyond, the user has paused or sought. */
const slip = (begin: number, end: number) => Math.min(0.4, (end - begin) / 4)
const MOST_LEAD_S = 0.15
/** One late start among others tells little. */
const LEARN_S = 0.02

/** When the stretch that sounds is over, by the page's clock; 0 when only the player knows. */
let due = 0
/** Seconds from a start until it is heard, as learnt from the turns before. */
let lead = 0.02

const now = () => performance.now() / 1000
const byPlayer = (end: number) => (end - playerAudio.currentTime) / (playerAudio.playbackRate || 1)

/** Seconds until the stretch is over. */
function left(begin: number, end: number) {
  const rest = byPlayer(end)
  const onBeat = due - now()
  return Math.abs(rest - onBeat) < slip(begin, end) ? onBeat : rest
}

/** The second element, once it is ready there; until then it is sent there. */
function waiting(begin: number): HTMLAudioElement | null {
  if (!playsStored()) return null // two must never fetch the same song
  const el = layNext(playerAudio.src)
  if (!el?.paused || !el.readyState || el.seeking) return null
  if (Math.abs(el.currentTime - begin) > 0.001) el.currentTime = begin
  return !el.seeking && liesReady() ? el : null
}

/** The other element has been started, and is about to be heard. */
let turning = false

/** Seconds until the turn must be taken; null when there is nobody to take it. */
export function untilTurn(begin: number, end: number) {
  if (turning) return Number.POSITIVE_INFINITY
  return waiting(begin) ? left(begin, end) - lead : null
}

/** Starts the stretch anew in the other element, which becomes the player when this one has played its last moment: to
 *  everyone else that is a seek, not a start. False when the other one is not there yet. */
export function takeTurn(begin: number, end: number) {
  const old = playerAudio
  const { src } = old
  const rest = left(begin, end)
  const late = byPlayer(end) - rest
  due = now() + rest + (end - begin) / (old.playbackRate || 1)
  const next = waiting(begin)
  if (!next) return false
  lead = clamp(lead + clamp(late / 4, -LEARN_S, LEARN_S), 0, MOST_LEAD_S)
  turning = true
  next.play().catch(() => {})
  setTimeout(() => {
    turning = false
    const goesOn = old === playerAudio && old.src === src && !old.paused
    if (goesOn && takeOver(src)) old.pause()
    else next.pause()
  }, rest * 1000)
  return true
}
