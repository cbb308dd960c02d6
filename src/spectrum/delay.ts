import { FFT_BINS, type SpectrumFrame } from '../audio/features'
import { _specSrc } from '../audio/spectrum_mode'
import { _avOffSec } from './config'

// Headphones without a wire are heard late: the user sets by how much, and the picture waits for them.

/** Seconds by which the picture is behind the player. Only a stored table knows what is yet to be heard. */
export const lateBy = () => (_specSrc === 'decode' ? _avOffSec : Math.max(0, _avOffSec))

/** More frames than any screen shows in the longest delay. */
const past = Array.from({ length: 80 }, () => ({ at: 0, frame: new Float32Array(FFT_BINS) }))
let newest = 0
const back = (i: number) => past[(newest - i + past.length) % past.length] as (typeof past)[number]

/** Takes the frame that was measured now, and gives the one that is heard now. */
export function delayed(frame: SpectrumFrame): SpectrumFrame {
  const late = lateBy() * 1000
  if (!late) return frame
  newest = (newest + 1) % past.length
  const now = performance.now()
  back(0).at = now
  back(0).frame.set(frame)
  let i = 0
  while (i < past.length - 1 && now - back(i).at < late) i++
  return back(i).frame
}
