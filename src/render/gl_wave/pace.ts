const LOOK_MS = 3000
const FEWEST = 15

let began = 0
let frames = 0
let slow = 0

/** What was counted says nothing: the layer or the page was hidden, or the picture rests. */
export function lookAnew() {
  began = slow = 0
}

/** Asked for each frame of the layer: true when two looks in a row found fewer than 15 frames a second. Without a real
 *  graphics processor some browsers compute WebGL themselves, and the 2D wave is ten times faster then. */
export function tooSlow(now = performance.now()) {
  frames++
  if (began && now - began < LOOK_MS) return false
  if (began) slow = frames < (FEWEST * (now - began)) / 1000 ? slow + 1 : 0
  began = now
  frames = 0
  return slow >= 2
}
