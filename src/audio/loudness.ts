import { event } from '../core/events'
import { setStatus } from '../core/status/status'
import { onStoredElsewhere, store, storedFlag, storedJson, storeFlag, storeJson } from '../core/store'
import { clamp, isRecord } from '../core/text'
import { songStarted } from '../songs/events'
import { currentKey } from '../songs/list'
import { _rt, chainChanged } from './chain'
import { playerAudio } from './element'

// Two treatments of the player's chain, behind the analyser: what is measured and tapped stays as it was.

declare global {
  interface Window {
    __zvNightMode: typeof nightHook
    __zvNorm: typeof normHook
  }
}

export function startLoudness() {
  startNight()
  startNorm()
}

// Night mode: loud passages are held down.

export let _zvNight = false
export const nightChanged = event('nightChanged')
/** Always in the chain once made; only its settings change. */
export let _nightComp: DynamicsCompressorNode | null = null

const NIGHT = { threshold: -24, knee: 24, ratio: 4 }
const TRANSPARENT = { threshold: 0, knee: 0, ratio: 1 }

const nightHook = {
  get: () => _zvNight,
  set(on: boolean) {
    setNight(on)
    return _zvNight
  },
  comp: () => {
    const night = _rt?.night
    return night
      ? { threshold: night.threshold.value, ratio: night.ratio.value, reduction: night.reduction }
      : null
  },
}

function startNight() {
  _zvNight = storedFlag('zv_night')
  window.__zvNightMode = nightHook
}

export function setNight(on: boolean) {
  _zvNight = !!on
  storeFlag('zv_night', _zvNight)
  _applyNightParams()
  nightChanged()
}

export function _applyNightParams() {
  if (!_nightComp) return
  const { threshold, knee, ratio } = _zvNight ? NIGHT : TRANSPARENT
  _nightComp.threshold.value = threshold
  _nightComp.knee.value = knee
  _nightComp.ratio.value = ratio
}

export function _ensureNightComp(ctx: BaseAudioContext): DynamicsCompressorNode | null {
  if (_nightComp?.context === ctx) return _nightComp
  try {
    _nightComp = new DynamicsCompressorNode(ctx, { attack: 0.02, release: 0.25 })
    _applyNightParams()
  } catch {
    _nightComp = null
  }
  return _nightComp
}

// Loudness: each song is measured once, near its start, and from then on has a gain of its own.

const CACHE = 'zv_norm_gain'
const MOST_CACHED = 400
const TARGET_RMS = 0.12
const SILENT_RMS = 0.002
const LIMITS = [0.5, 2] as const
const TICK_MS = 500
const DELAY_MS = 1800
const READS = 5
const GLIDE_S = 1.2

export let normOn = false
export const normChanged = event('normChanged')
let gains: Record<string, number> = {}

/** The song that is measured or done, null to look again. */
let song: { key: string; since: number; levels: number[]; done: boolean; gain: number } | null = null
/** The node that holds the song's gain. Each new chain brings a fresh one, at 1. */
let setNode: GainNode | null = null
let samples = new Float32Array(0)

const normHook = {
  get: () => normOn,
  set(value: boolean) {
    setNorm(value)
    return normOn
  },
  calc: gainFor,
  apply: (gain: number, smooth?: boolean) => setGain(gain, smooth),
  gain: () => _rt?.norm?.gain.value ?? null,
  hasNode: () => !!_rt?.norm,
  cache: () => ({ ...gains }),
  track(rms: number, key?: string) {
    const gain = gainFor(rms)
    if (key) remember(key, gain)
    setGain(gain)
    return gain
  },
  clearCache() {
    gains = {}
    store(CACHE, null)
  },
}

function startNorm() {
  normOn = storedFlag('zv_norm')
  readGains()
  onStoredElsewhere([CACHE], readGains)
  window.__zvNorm = normHook
  const tick = () => {
    if (normOn && _rt) measure(_rt.an)
  }
  setInterval(tick, TICK_MS)
  // At once, or the song would be heard to jump to its gain.
  chainChanged.on(tick)
  songStarted.on(tick)
}

function readGains() {
  gains = storedJson(CACHE, {}, isRecord)
}

export function setNorm(value: boolean) {
  normOn = !!value
  storeFlag('zv_norm', normOn)
  song = null
  if (!normOn) setGain(1)
  normChanged()
}

function gainFor(rms: number): number {
  if (!(rms > SILENT_RMS)) return 1
  return Math.round(clamp(TARGET_RMS / rms, ...LIMITS) * 100) / 100
}

function setGain(gain: number, smooth = false): boolean {
  const node = _rt?.norm
  if (!node) return false
  const value = Number(gain) || 1
  // A glide that still runs would win over a plain value.
  node.gain.cancelScheduledValues(0)
  if (smooth) node.gain.setTargetAtTime(value, node.context.currentTime, GLIDE_S)
  else node.gain.value = value
  setNode = node
  if (song) song.gain = value
  return true
}

function remember(key: string, gain: number) {
  gains[key] = gain
  const keys = Object.keys(gains)
  for (const old of keys.slice(0, Math.max(0, keys.length - MOST_CACHED))) delete gains[old]
  storeJson(CACHE, gains)
}

function measure(an: AnalyserNode) {
  const key = currentKey()
  if (song?.key !== key) {
    const known = gains[key]
    song = { key, since: performance.now(), levels: [], done: !!known, gain: 1 }
    setGain(known ?? 1)
  }
  if (_rt?.norm !== setNode) setGain(song.gain)
  if (!key || song.done || playerAudio.paused || performance.now() - song.since < DELAY_MS) return

  const rms = levelOf(an)
  if (rms > SILENT_RMS) song.levels.push(rms)
  if (song.levels.length < READS) return
  const gain = gainFor(song.levels.reduce((sum, level) => sum + level) / READS)
  song.done = true
  remember(key, gain)
  setGain(gain, true)
  setStatus(`🔊 音量均衡：本曲 ${(20 * Math.log10(gain)).toFixed(1)} dB`)
}

function levelOf(an: AnalyserNode): number {
  if (samples.length !== an.fftSize) samples = new Float32Array(an.fftSize)
  an.getFloatTimeDomainData(samples)
  let sum = 0
  for (const sample of samples) sum += sample * sample
  return Math.sqrt(sum / samples.length)
}
