import { _rt } from '../../audio/chain'
import { analyser, audioCtx } from '../../audio/context'
import { playerAudio } from '../../audio/element'
import { FFT_BINS, features, type SpectrumFrame } from '../../audio/features'
import { _plRTAbort, _specLinked } from '../../audio/link'
import { _micCbCount, micStream } from '../../audio/microphone'
import { _plRealTimeLabel, _specSrc, _spectrumOn } from '../../audio/spectrum_mode'
import { _dbgSpecOn } from '../../core/debug'
import { API_BASE } from '../../core/server/api_base'
import { _plKey } from '../../songs/key'
import { currentItem } from '../../songs/list'
import { _specCfg } from '../config'
import { _specCur } from '../tables'

declare global {
  interface Window {
    /** The last line, for whoever looks from outside. */
    __specDbg?: string
  }
}

const EVERY_MS = 2000
const NO_LEVEL = -200
let last = 0

/** While debugging, a line every 2 s tells where the spectrum comes from, on the page and in the console. */
export function debugSpectrum(describe: () => string) {
  const now = performance.now()
  if (!_dbgSpecOn || now - last < EVERY_MS) return
  last = now
  const line = describe()
  window.__specDbg = line
  console.info(line)
  const strip = document.getElementById('specDbgStrip')
  if (!strip) return
  strip.hidden = false
  strip.textContent = line
}

const fields = (tag: string, values: Record<string, unknown>) =>
  [tag, ...Object.entries(values).map(([name, value]) => `${name}=${value}`)].join(' ')

const mean = (frame: SpectrumFrame | null) => {
  if (!frame) return '-'
  let sum = 0
  for (let i = 0; i < FFT_BINS; i++) sum += frame[i] ?? 0
  return (sum / FFT_BINS).toFixed(3)
}

export function loudestDb(an: AnalyserNode | null): number {
  if (!an) return NO_LEVEL
  const db = new Float32Array(an.frequencyBinCount)
  an.getFloatFrequencyData(db)
  return Math.max(NO_LEVEL, ...db)
}

function peak(an: AnalyserNode): number {
  const samples = new Float32Array(an.fftSize)
  an.getFloatTimeDomainData(samples)
  return samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0)
}

export const contextState = () => audioCtx?.state ?? 'none'
export function micTrack(): string {
  const track = micStream?.getAudioTracks()[0]
  return track ? track.readyState + (track.muted ? '/muted' : '') : 'none'
}

export function describePlayer(): string {
  const el = playerAudio
  const item = currentItem()
  const found = !!_specCur && !!item && _specCur.key === _plKey(item)
  const branch = el.paused
    ? 'pause'
    : !_spectrumOn
      ? 'off'
      : _specSrc === 'decode' && found
        ? 'lookup'
        : _plRealTimeLabel && _rt
          ? 'rt'
          : 'rt-ensure'
  return fields('[spec]', {
    v: VERSION,
    branch,
    rt: !!_rt,
    linked: _specLinked,
    label: _plRealTimeLabel,
    on: _spectrumOn,
    ctx: contextState(),
    xo: el.crossOrigin ?? 'null',
    same: API_BASE.startsWith(location.origin),
    err: _plRTAbort || '-',
    t: el.currentTime.toFixed(1),
    rs: el.readyState,
    dur: Number.isFinite(el.duration) ? Math.round(el.duration) : '-',
    muted: el.muted,
    td: (_rt ? peak(_rt.an) : 0).toFixed(3),
    maxDb: loudestDb(_rt?.an ?? null).toFixed(1),
    cur: !!_specCur,
    n: mean(features.sysFrame),
    un: _specCur?.n ?? 0,
    sp: _specCur ? (_specCur.srv ? 'srv' : 'local') : '-',
    src: el.currentSrc.slice(0, 60),
  })
}

export function describeMicrophone(): string {
  return fields('[mic]', {
    v: VERSION,
    ctx: contextState(),
    track: micTrack(),
    cb: _micCbCount,
    maxDb: loudestDb(analyser).toFixed(1),
    boost: 4,
    gate: Math.max(_specCfg.gateLow, _specCfg.gateHigh),
    n: mean(features.sysFrame),
  })
}
