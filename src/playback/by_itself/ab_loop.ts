import { onPlayer, playerAudio } from '../../audio/element'
import { event } from '../../core/events'
import { setStatus } from '../../core/status/status'
import { clamp, fmtTime } from '../../core/text'
import { listChanged, songChanging } from '../../songs/events'
import { currentKey } from '../../songs/list'
import { begins, seekTo, songLength, songTime } from '../position'
import { takeTurn, untilTurn } from './loop_turn'

// A stretch of the current song that repeats, to learn a bar, a dance or a routine. It goes with its song.

const CHECK_MS = 30
/** Shorter loops would be a noise. */
const LEAST_S = 0.2
/** Nobody plays on that far behind B: the user has jumped there. */
const BEYOND_S = 1
/** The jump back comes this long before the song's end at the latest. */
const BEFORE_END_S = 0.05

/** The song's seconds at which the loop begins and ends. */
export let abA: number | null = null
export let abB: number | null = null
/** How often it has jumped back since a point was last set. */
export let abLoops = 0
export const abChanged = event('abChanged')

/** The song that the points belong to. */
let key = ''
let timer = 0

/** What the loop listens to and moves; automation may put another element in the player's place. */
const player = {
  time: songTime,
  length: songLength,
  plays: () => !playerAudio.paused,
  seek: seekTo,
}
let heard = player
const hear = (el?: HTMLMediaElement | null) => {
  heard = el
    ? {
        time: () => el.currentTime,
        length: () => (Number.isFinite(el.duration) ? el.duration : 0),
        plays: () => !el.paused,
        seek: (sec) => {
          el.currentTime = sec
        },
      }
    : player
}
export const abTime = () => heard.time()
export const abLength = () => heard.length()
export const abPlays = () => heard.plays()

/** A stretch is set: it repeats whenever the song gets there. */
export const abActive = () => abA !== null && abB !== null && abB > abA

// Points stand on tenths of a second, and only whole tenths can be compared.
const tenths = (sec: number) => Math.round(sec * 10)
const within = (sec: number) => {
  const length = heard.length()
  const last = length > 0 ? Math.floor((length - BEFORE_END_S) * 10) / 10 : Number.POSITIVE_INFINITY
  return clamp(Number(sec) || 0, 0, Math.max(0, last))
}
const onGrid = (sec: number) => within(tenths(Math.max(0, sec)) / 10)
const tooShort = (a: number, b: number) => tenths(b) - tenths(a) < tenths(LEAST_S)

function put(a: number | null, b: number | null, loops = 0) {
  abA = a
  abB = b
  abLoops = loops
  key = currentKey()
  clearTimeout(timer)
  if (abActive()) watch()
  abChanged()
}

/** Jumps back at B, to the millisecond: a bar that repeats must keep its beat. */
function watch() {
  clearTimeout(timer)
  if (abA === null || abB === null) return
  let left = CHECK_MS
  if (heard.plays()) {
    const [a, b] = [abA - begins(), abB - begins()]
    const own = heard === player && a >= 0
    const turn = own ? untilTurn(a, b) : null
    left = (turn ?? abB - heard.time()) * 1000
    if (left <= 2) {
      // Whoever has forgotten the loop takes the player for broken.
      if (left < -BEYOND_S * 1000)
        setStatus(
          `🔁 A-B 循环开着（${fmtTime(abA)} → ${fmtTime(abB)}）：要听别处，先到设置→A-B 循环→清除 A/B`,
        )
      abLoops++
      if (!own || !takeTurn(a, b)) heard.seek(abA)
      abChanged()
    }
  }
  timer = window.setTimeout(watch, clamp(left, 4, CHECK_MS))
}

/** The loop begins here. False when the player has no time. */
export function abSetA(): boolean {
  const now = heard.time()
  if (!Number.isFinite(now)) return false
  const a = onGrid(now)
  put(a, abB !== null && tooShort(a, abB) ? null : abB)
  return true
}

/** The loop ends here. False when that would be too soon after its beginning. */
export function abSetB(): boolean {
  const now = heard.time()
  if (!Number.isFinite(now)) return false
  const a = abA ?? 0
  const b = onGrid(now)
  const fits = !tooShort(a, b)
  put(a, fits ? b : abB, fits ? 0 : abLoops)
  return fits
}

/** Moves the beginning; the end holds it off. */
export function abNudgeA(by: number) {
  if (abA === null) return
  const a = onGrid(abA + by)
  put(abB !== null && tooShort(a, abB) ? Math.max(0, (tenths(abB) - tenths(LEAST_S)) / 10) : a, abB, abLoops)
}
export function abNudgeB(by: number) {
  if (abB === null) return
  const b = onGrid(abB + by)
  put(abA, abA !== null && tooShort(abA, b) ? within((tenths(abA) + tenths(LEAST_S)) / 10) : b, abLoops)
}

export const abClear = () => put(null, null)

const ENDED = '↺ A-B 循环已关闭'
/** One button for it all: sets A, then B, then ends the loop. */
export function _abLoopSet(sec?: number) {
  if (sec === undefined) {
    if (abA === null && abB === null) return setStatus('⚠ 先播放一首歌，再点 A-B')
    abClear()
    return setStatus(ENDED)
  }
  const at = Math.max(0, Number(sec) || 0)
  if (abA === null) {
    put(at, null)
    setStatus(`🅰 A-B：A = ${fmtTime(at)}，再点一次设 B`)
  } else if (abB !== null) {
    abClear()
    setStatus(ENDED)
  } else if (at < abA + 1) setStatus('⚠ B 点要比 A 点晚至少 1 秒')
  else {
    put(abA, at)
    setStatus(`🅱 A-B 循环：${fmtTime(abA)} → ${fmtTime(at)}`)
  }
}

const __zvABLoop = {
  state: () => ({ a: abA ?? 0, b: abB ?? 0 }),
  set: _abLoopSet,
  clear: () => _abLoopSet(),
}

/** For automation; the panel adds what opens and closes it. */
export const abHook = {
  get: () => ({ a: abA, b: abB, active: abActive(), loops: abLoops }),
  setA: abSetA,
  setB: abSetB,
  clear: abClear,
  nudgeA: abNudgeA,
  nudgeB: abNudgeB,
  set(a: number, b: number) {
    put(within(a), within(b))
    return true
  },
  _el: hear,
}

declare global {
  interface Window {
    __zvABLoop: typeof __zvABLoop
  }
}

export function startAbLoop() {
  const another = () => {
    if ((abA !== null || abB !== null) && currentKey() !== key) abClear()
  }
  songChanging.on(another)
  listChanged.on(another)
  // Timers of a hidden page may sleep while its music plays.
  onPlayer('timeupdate', () => abActive() && watch())
  window.__zvABLoop = __zvABLoop
}
