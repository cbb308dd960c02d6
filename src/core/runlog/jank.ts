import { awake, every } from '../every'
import { hooks } from '../hooks'
import { restChanged, resting } from '../rest'
import { _runLog, _runLogMirror } from './runlog'

declare module '../hooks' {
  interface Hooks {
    /** What heavy work is under way, as a short tag; nothing when there is none. */
    currentWork(): string | undefined
  }
}

const TICK_MS = 1000
const BLOCKED_MS = 700

/** The longest time that the page was blocked, ms, and how often that happened. */
export let _jankWorst = 0
export let _jankN = 0

/** Notices when the page's thread stood still: a timer that comes late. */
export function startJankProbe() {
  let last = performance.now()
  const tick = (first: boolean) => {
    const now = performance.now()
    const drift = first ? 0 : Math.round(now - last - TICK_MS)
    last = now
    _jankWorst = Math.max(_jankWorst, drift)
    if (drift <= BLOCKED_MS) return
    _jankN++
    const work = (hooks.currentWork?.() ?? 'idle') + (document.hidden ? '/hidden' : '')
    _runLog('jank', `lag=${drift}ms worst=${_jankWorst}ms n=${_jankN} op=${work}`)
    _runLogMirror()
  }
  restChanged.on(every(TICK_MS, tick, () => awake() && !resting))
}
