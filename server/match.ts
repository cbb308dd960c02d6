import { BANDS } from './bands'

// Finds a recording in songs by 32 yes-or-no marks a frame: is the step from one band to the next greater than it was a
// frame before? Loudness, the room and the microphone change little of that.

const FIRST_BAND = 4
/** Places that are fewer frames apart are one. */
const NEAR = 15
/** The right place differs in fewer marks than every other place of the song, by at least this share. Music that only
 *  sounds alike fits many places about as well. */
export const MARGIN = 0.03
/** Every so many frames are compared first, and the rest only where these look promising. */
const SPARSE = 8
/** In a long song that isn't the one, the best place comes close to this by chance. Most songs end here. */
const CHANCE = 0.42

export function marksOf(frames: Uint8Array): Uint32Array {
  const marks = new Uint32Array(frames.length / BANDS)
  for (let frame = 1; frame < marks.length; frame++) {
    const at = frame * BANDS + FIRST_BAND
    let bits = 0
    for (let bit = 0; bit < 32; bit++) {
      const now = (frames[at + bit] as number) - (frames[at + bit + 1] as number)
      const before = (frames[at + bit - BANDS] as number) - (frames[at + bit + 1 - BANDS] as number)
      if (now > before) bits |= 1 << bit
    }
    marks[frame] = bits
  }
  return marks
}

const ones = Uint8Array.from({ length: 1 << 16 }, (_, i) => {
  let count = 0
  for (let rest = i; rest; rest >>= 1) count += rest & 1
  return count
})

function difference(clip: Uint32Array, song: Uint32Array, at: number, step: number) {
  let count = 0
  let frames = 0
  for (let i = step; i < clip.length; i += step, frames++) {
    const bits = ((clip[i] as number) ^ (song[at + i] as number)) >>> 0
    count += (ones[bits & 0xffff] as number) + (ones[bits >>> 16] as number)
  }
  return count / (32 * frames)
}

/** The frame of the song where the clip fits best, the share of marks that differ there, and the least share at any
 *  other place. */
export function find(clip: Uint32Array, song: Uint32Array) {
  const best = { at: -1, off: 1, elsewhere: 1 }
  const rough = new Float32Array(Math.max(0, song.length - clip.length + 1))
  for (let at = 0; at < rough.length; at++) rough[at] = difference(clip, song, at, SPARSE)
  if (!rough.some((off) => off < CHANCE)) return best
  for (let at = 0; at < rough.length; at++) {
    if ((rough[at] as number) > best.elsewhere + 0.03) continue
    const off = difference(clip, song, at, 1)
    const isNear = Math.abs(at - best.at) < NEAR
    if (off < best.off) Object.assign(best, { at, off, elsewhere: isNear ? best.elsewhere : best.off })
    else if (!isNear && off < best.elsewhere) best.elsewhere = off
  }
  return best
}
