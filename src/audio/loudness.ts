import { event } from '../core/events'
import { every, sounds } from '../core/every'
import { hooks } from '../core/hooks'
import { setStatus } from '../core/status/status'
import { onStoredElsewhere, store, stored, storedFlag, storedJson, storeFlag, storeJson } from '../core/store'
import { clamp, isRecord } from '../core/text'
import { songStarted } from '../songs/events'
import { currentKey } from '../songs/list'
import { _rt, chainChanged } from './chain'
import { newAnalyser } from './context'
import { playerAudio } from './element'

// Loudness: each song is measured once, near its start, and from then on has a gain of its own. A boost sinks again
// when a later passage would clip.

declare global {
  interface Window {
    __zvNorm: typeof normHook
  }
}

const CACHE = 'zv_norm_gain'
/** How the stored gains were measured: others are measured again. */
const WAY = 'zv_norm_way'
const THIS_WAY = '2'
const MOST_CACHED = 400
const TARGET_RMS = 0.12
const SILENT_RMS = 0.002
const LIMITS = [0.5, 2] as const
const TICK_MS = 250
const DELAY_MS = 1800
const READS = 5
const READ_MS = 1000
const GLIDE_S = 1.2
/** A peak that clips is heard at once. */
const SINK_S = 0.05
/** As good as at once, without a click. */
const SOON_S = 0.01
/** Samples of one look, the most that browsers keep. From look to look nothing is missed. */
const HEARD = 32768
const HEARD_MS = 800

export let normOn = false
export const normChanged = event('normChanged')
let gains: Record<string, number> = {}

/** The song that is measured or done, null to look again. */
let song: {
  key: string
  since: number
  read: number
  powers: number[]
  peak: number
  done: boolean
  gain: number
} | null = null
/** Hears what the chain's analyser passes on. */
let ear: { an: AnalyserNode; since: number } | null = null
/** The node that holds the song's gain. Each new chain brings a fresh one, at 1. */
let setNode: GainNode | null = null
const samples = new Float32Array(HEARD)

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

export function startLoudness() {
  normOn = storedFlag('zv_norm')
  if (stored(WAY) !== THIS_WAY) {
    store(CACHE, null)
    store(WAY, THIS_WAY)
  }
  readGains()
  onStoredElsewhere([CACHE], readGains)
  window.__zvNorm = normHook
  const tick = () => {
    if (normOn && _rt) measure()
  }
  const look = every(TICK_MS, tick, () => normOn && sounds())
  normChanged.on(() => {
    tick()
    look()
  })
  chainChanged.on(() => {
    ear = _rt && { an: newAnalyser(_rt.ctx, HEARD), since: performance.now() }
    if (ear) _rt?.an.connect(ear.an)
    tick() // at once, or the song would be heard to jump to its gain
  })
  songStarted.on(tick)
}

function readGains() {
  gains = storedJson(CACHE, {}, isRecord)
}

/** `heard`: the switch was pressed, perhaps in the middle of a song, where a gain that jumps would click. */
export function setNorm(value: boolean, heard = false) {
  normOn = !!value
  storeFlag('zv_norm', normOn)
  song = null
  setNode = (heard && _rt?.norm) || null
  if (!normOn) setGain(1, heard, SOON_S)
  normChanged()
}

function gainFor(rms: number): number {
  if (!(rms > SILENT_RMS)) return 1
  return Math.round(clamp(TARGET_RMS / rms, ...LIMITS) * 100) / 100
}

function setGain(gain: number, smooth = false, seconds = GLIDE_S): boolean {
  const node = _rt?.norm
  if (!node) return false
  const value = Number(gain) || 1
  // A glide that still runs would win over a plain value.
  node.gain.cancelScheduledValues(0)
  if (smooth) node.gain.setTargetAtTime(value, node.context.currentTime, seconds)
  else node.gain.value = value
  setNode = node
  if (song) song.gain = value
  return true
}

/** The new song's gain takes over while the old song still sounds through it. */
export const gainFollows = event<{ from: number; to: number; seconds: number }>('gainFollows')
const FOLLOW_S = 0.3

function follow(gain: number) {
  const node = _rt?.norm
  if (!node) return
  const { currentTime } = node.context
  const from = node.gain.value
  node.gain.cancelScheduledValues(0)
  node.gain.setValueAtTime(from, currentTime)
  node.gain.exponentialRampToValueAtTime(gain, currentTime + FOLLOW_S)
  setNode = node
  if (song) song.gain = gain
  gainFollows({ from, to: gain, seconds: FOLLOW_S })
}

function remember(key: string, gain: number) {
  gains[key] = gain
  const keys = Object.keys(gains)
  for (const old of keys.slice(0, Math.max(0, keys.length - MOST_CACHED))) delete gains[old]
  storeJson(CACHE, gains)
}

function measure() {
  const key = currentKey()
  const now = performance.now()
  if (song?.key !== key) {
    const known = gains[key]
    // One song may follow another without a pause: the last note of the old one is not to click.
    const follows = setNode === _rt?.norm
    song = { key, since: now, read: 0, powers: [], peak: 0, done: !!known, gain: 1 }
    if (hooks.crossfadeActive?.()) follow(known ?? 1)
    else setGain(known ?? 1, follows, SOON_S)
  }
  // Two songs would be measured as one.
  if (hooks.crossfadeActive?.()) song.since = now
  if (_rt?.norm !== setNode) setGain(song.gain)
  // What is heard must be of this song alone.
  if (!key || !ear || playerAudio.paused || now - Math.max(song.since, ear.since) < HEARD_MS) return
  const { power, peak } = listen(ear.an)
  if (song.done) {
    if (song.gain > 1 && song.gain * peak > 1) sink(key, peak)
    return
  }
  song.peak = Math.max(song.peak, peak)
  if (now - song.since < DELAY_MS || now - song.read < READ_MS) return
  song.read = now
  if (power > SILENT_RMS ** 2) song.powers.push(power)
  if (song.powers.length < READS) return
  const level = gainFor(Math.sqrt(song.powers.reduce((sum, one) => sum + one) / READS))
  const gain = withoutClipping(level, song.peak)
  song.done = true
  remember(key, gain)
  setGain(gain, true)
  setStatus(`🔊 音量均衡：本曲 ${(20 * Math.log10(gain)).toFixed(1)} dB`)
}

/** A boost that would bring this peak beyond full scale is smaller. */
const withoutClipping = (gain: number, peak: number) =>
  gain > 1 && gain * peak > 1 ? Math.max(1, Math.floor(100 / peak) / 100) : gain

function sink(key: string, peak: number) {
  const gain = withoutClipping(song?.gain ?? 1, peak)
  remember(key, gain)
  setGain(gain, true, SINK_S)
}

function listen(an: AnalyserNode) {
  an.getFloatTimeDomainData(samples)
  let sum = 0
  let peak = 0
  for (const sample of samples) {
    sum += sample * sample
    peak = Math.max(peak, Math.abs(sample))
  }
  return { power: sum / HEARD, peak }
}
