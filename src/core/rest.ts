import { event } from './events'

// While nothing is heard and nobody touches it, the page spares its strength: at first it draws half of the frames, after
// two minutes none. Whatever a person may see or hear wakes it at once.

/** Something happened that may be seen. Touches, keys and new sizes are heard of anyway, and so are the events of player
 *  and lyrics: only what changes the picture in another way says so itself. */
export const stirred = event('stirred')

/** Nothing has happened for a while. */
export let calm = false
/** No frame is drawn. */
export let resting = false
export const restChanged = event('restChanged')

export function setRest(isCalm: boolean, isResting: boolean) {
  calm = isCalm
  if (resting === isResting) return
  resting = isResting
  restChanged()
}

const draws = new Set<(now: number) => void>()
/** For who shows the page elsewhere, while the browser calls for no frames: has one drawn. */
export function drawUnseen(now: number) {
  for (const draw of draws) draw(now)
}

/** Calls `draw` for each frame that the screen shows, except at rest. Returns the function that ends it. */
export function everyFrame(draw: (now: number) => void) {
  let frame = 0
  draws.add(draw)
  const next = (now: number) => {
    frame = requestAnimationFrame(next)
    draw(now)
  }
  const follow = () => {
    cancelAnimationFrame(frame)
    if (!resting) frame = requestAnimationFrame(next)
  }
  const off = restChanged.on(follow)
  follow()
  return () => {
    draws.delete(draw)
    off()
    cancelAnimationFrame(frame)
  }
}
