import { _micRingChunks, _micRingSamples, _micRingSR } from '../../audio/microphone'
import { vocalEnhance } from '../vocal_enhance'
import { enhanceVocal } from './vocal_filter'
import { encodeWavI16 } from './wav'

/** The last seconds that the microphone heard, as a WAV file; null when it heard nothing. */
export function captureRingWav(seconds: number) {
  if (!_micRingSamples) return null
  const heard = new Int16Array(_micRingSamples)
  let at = 0
  for (const chunk of _micRingChunks) {
    heard.set(chunk, at)
    at += chunk.length
  }
  const last = heard.slice(-Math.round(seconds * _micRingSR))
  return encodeWavI16(vocalEnhance ? enhanceVocal(last, _micRingSR) : last, _micRingSR)
}
