const LOOK_MS = 3000
const FEWEST = 15

let began = 0
let last = 0
let frames = 0
let slow = 0

/** Asked for each frame of the layer: true when two looks in a row found fewer than 15 frames a second. Without a real
 *  graphics processor some browsers compute WebGL themselves, and the 2D wave is ten times faster then. */
export function tooSlow(now = performance.now()) {
  // The page was hidden, or the layer was not asked for: what was counted says nothing.
  if (now - last > 1000) began = slow = 0
  last = now
  if (!began) {
    began = now
    frames = 0
    return false
  }
  frames++
  if (now - began < LOOK_MS) return false
  slow = frames < (FEWEST * (now - began)) / 1000 ? slow + 1 : 0
  began = 0
  if (slow < 2) return false
  slow = 0
  return true
}
