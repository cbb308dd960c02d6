import { FOR_PLAYER, IN_TWO, inTwo } from '../../../protocol/covers'

const TAG = 4096
/** Of 26 ms each. */
const FRAMES = 20
const FRAME = 417

/** A page that draws is hardly ever idle on a slow device. */
const IDLE_MS = 5000

/** Whether this browser reads a song right whose tag comes in two: tried with half a second of silence. */
async function readsInTwo() {
  const song = new Uint8Array(TAG + FRAMES * FRAME)
  song.set(inTwo(TAG))
  for (let at = TAG; at < song.length; at += FRAME) song.set([0xff, 0xfb, 0x90, 0xc0], at)
  const url = URL.createObjectURL(new Blob([song], { type: 'audio/mpeg' }))
  const element = new Audio()
  const length = await new Promise<number>((resolve) => {
    element.onloadedmetadata = () => resolve(element.duration)
    element.onerror = () => resolve(0)
    element.preload = 'metadata'
    element.src = url
  })
  element.removeAttribute('src')
  URL.revokeObjectURL(url)
  // Had it taken the tag for music, that would last for ten seconds.
  return Math.abs(length - FRAMES * 0.026) < 0.1
}

let way = '1'

/** What a library's address ends with, so that the player starts the song soonest. */
export const forPlayerOnly = () => `&${FOR_PLAYER}=${way}`

export function startTagInTwo() {
  // Other browsers skip large tags by themselves.
  if (!/Chrome\//.test(navigator.userAgent)) return
  const find = async () => {
    if (await readsInTwo()) way = IN_TWO
  }
  requestIdleCallback(find, { timeout: IDLE_MS })
}
