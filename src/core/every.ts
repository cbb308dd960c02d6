import { hooks } from './hooks'

// Work that repeats. Each timer wakes the processor, also of a phone that lies in a pocket: so it runs only as long as it
// is of use.

declare module './hooks' {
  interface Hooks {
    /** The page's picture is being broadcast. */
    liveCapture(): boolean
  }
}

/** The page can be seen, here or on the televisions that get its picture. */
export const seen = () => !document.hidden || !!hooks.liveCapture?.()
/** Music plays. */
export const sounds = () => [...document.querySelectorAll('audio')].some(({ paused }) => !paused)
export const awake = () => seen() || sounds()

const CHANGES = ['visibilitychange', 'play', 'pause']

/** Calls `run` every so many milliseconds while `useful` holds, and once after. When it is useful again, the first call
 *  comes at once if it is due; it has `true`. Sound and sight are watched here. The function that is returned looks
 *  again: for what else `useful` asks. */
export function every(ms: number, run: (first: boolean) => unknown, useful: () => boolean) {
  let timer = 0
  let ran = performance.now()
  const call = (first: boolean) => {
    ran = performance.now()
    run(first)
  }
  const look = () => {
    if (timer || !useful()) return
    timer = window.setInterval(() => {
      if (!useful()) {
        clearInterval(timer)
        timer = 0
      }
      call(false)
    }, ms)
    if (performance.now() - ran >= ms) call(true)
  }
  // Media events do not bubble, but pass here on their way down.
  for (const type of CHANGES) document.addEventListener(type, look, true)
  look()
  return look
}
