import { _plRebuildAnalyser } from '../audio/link'
import { keep } from '../core/db/kept'
import { event } from '../core/events'
import { whenAtRest } from '../core/page_life'
import { _LITE_GFX } from '../core/platform/platform'
import { stirred } from '../core/rest'
import { setStatus } from '../core/status/status'
import { onStoredElsewhere, store, stored, storedJson } from '../core/store'
import { clamp, isRecord } from '../core/text'
import { playStateChanged } from '../songs/events'

const KEY = 'zv_speccfg'

/** Everything that can be set about the spectrum, from the analysis to the drawn line. */
export interface SpectrumConfig {
  /** Vertical centre of the wave, as a part of the height. */
  centerY: number
  /** Left and right margin, as a part of the width. */
  marginX: number
  /** Logical pixels. */
  lineWidth: number
  glow: number
  /** The mirror wave may be drawn by WebGL. */
  gpu: boolean
  /** Peak height of the low, middle and high bands, as parts of the height. */
  ampLow: number
  ampMid: number
  ampHigh: number
  /** Where the low bands end and the high ones begin, as parts of the 64 bands. */
  cutLow: number
  cutMid: number
  /** How fast a band rises and falls; 1 is at once. */
  attack: number
  release: number
  gateAttack: number
  gateRelease: number
  /** Most frames drawn in a second: 30, 45 or 60. */
  frameRate: number
  /** Samples in the analyser's window: 512, 1024, 2048 or 4096. */
  fftSize: number
  /** The analyser's own smoothing over time, 0 to 0.9. */
  analyserSmooth: number
  /** Exponent of a band's brightness: below 1 it lifts weak signals. */
  gamma: number
  /** How much the highest band is raised over the lowest. */
  tilt: number
  /** What is left of the reference level after each frame. */
  runDecay: number
  /** The silence gate, dB: closes below the lower of the two, opens at the higher. */
  gateLow: number
  gateHigh: number
  sens: number
  /** The stars' settings of old records; the skin takes them over once. */
  starSpeed: number
  bpmFollow: number
  palette: string
  /** Name of the drawn shape, or "custom" for a scene of the mod engine. */
  shape: string
  /** How much later than the sound the picture comes, ms, -300 to 300. */
  avOffMs: number
  /** The imported scene of the shape "custom"; without one, `vizId` names a built-in scene. */
  viz: object | null
  vizId: string
}

export const _SPEC_DEFAULT: Readonly<SpectrumConfig> = {
  centerY: 0.5,
  marginX: 0.04,
  lineWidth: 1.6,
  glow: 1.4,
  gpu: true,
  ampLow: 0.34,
  ampMid: 0.22,
  ampHigh: 0.14,
  cutLow: 0.12,
  cutMid: 0.45,
  attack: 0.58,
  release: 0.58,
  gateAttack: 0.2,
  gateRelease: 0.06,
  frameRate: 60,
  fftSize: 1024,
  analyserSmooth: 0,
  gamma: 0.6,
  tilt: 1.3,
  runDecay: 0.995,
  gateLow: -65,
  gateHigh: -52,
  sens: 1.4,
  starSpeed: 0.18,
  bpmFollow: 0.4,
  palette: 'rainbow',
  shape: 'mirror',
  avOffMs: 0,
  viz: null,
  vizId: 'ring-pulse',
}

const config: SpectrumConfig = { ..._SPEC_DEFAULT }
/** The settings in force. They are read anew at every use, and changed with `setSpec`. */
export const _specCfg: Readonly<SpectrumConfig> = config

/** `avOffMs` in seconds. */
export let _avOffSec = 0

/** Another shape, or another scene of the shape "custom", was chosen. */
export const shapeChanged = event('shapeChanged')
/** Another tab has changed settings, and they hold here too. */
export const specTakenOver = event('specTakenOver')
const shapeNow = () => `${_specCfg.shape} ${_specCfg.vizId}`
let shapeSaved = ''

export function startSpectrumConfig() {
  load()
  shapeSaved = shapeNow()
  dropOldOffset()
  _avOffSec = (_specCfg.avOffMs || 0) / 1000
  tuneAnalyser()
  onStoredElsewhere([KEY], followOtherTab)
}
function load() {
  Object.assign(config, _SPEC_DEFAULT, storedJson<Partial<SpectrumConfig>>(KEY, {}, isRecord))
  if (_LITE_GFX && _specCfg.frameRate > 45) config.frameRate = 45
}
function followOtherTab() {
  stirred()
  const before = { ..._specCfg }
  load()
  for (const key of Object.keys(_SPEC_DEFAULT) as (keyof SpectrumConfig)[])
    if (_specCfg[key] !== before[key]) _specApply(key)
  tellShape()
  specTakenOver()
}

/** Changes settings: they act at once and are stored. Tells whether they fit. */
export function setSpec(changes: Partial<SpectrumConfig>) {
  change(changes)
  return _specSave()
}
/** The same for a slider: stored when it rests. */
export function tuneSpec(changes: Partial<SpectrumConfig>) {
  change(changes)
  saveSoon()
}
function change(changes: Partial<SpectrumConfig>) {
  stirred()
  Object.assign(config, changes)
  for (const key of Object.keys(changes)) _specApply(key as keyof SpectrumConfig)
}

/** The scene that did not fit. The other settings must be stored all the same, without each of them trying it again. */
let tooLarge: object | null = null

function _specSave() {
  const { viz } = _specCfg
  const fits = viz === null || viz !== tooLarge ? keep(KEY, _specCfg) : false
  if (!fits) {
    tooLarge = viz
    keep(KEY, { ..._specCfg, viz: null, vizId: '', shape: viz ? 'mirror' : _specCfg.shape })
  }
  tellShape()
  return fits
}
const saveSoon = whenAtRest(_specSave)
function tellShape() {
  if (shapeSaved === shapeNow()) return
  shapeSaved = shapeNow()
  shapeChanged()
}

/** Offsets of earlier versions make the picture lag. One is dropped, a single time, and the next play tells. */
function dropOldOffset() {
  if (stored('zv_avoff_reset') !== null) return
  store('zv_avoff_reset', '1')
  if (!Number.parseFloat(stored('zv_avoff') ?? '')) return
  setSpec({ avOffMs: 0 })
  const off = playStateChanged.on((plays) => {
    if (!plays) return
    off()
    setTimeout(() => setStatus('⏱ 已重置音画校准为 0ms（旧值会让画面滞后），节奏应已对齐'), 300)
  })
}

/** Brings a changed key to where it acts, for the few that are not read at every frame. */
function _specApply(key: keyof SpectrumConfig) {
  switch (key) {
    case 'avOffMs':
      _avOffSec = _specCfg.avOffMs / 1000
      store('zv_avoff', String(_specCfg.avOffMs))
      break
    case 'fftSize':
    case 'analyserSmooth':
      tuneAnalyser()
  }
}
const tuneAnalyser = () => _plRebuildAnalyser(_specCfg.fftSize, clamp(_specCfg.analyserSmooth, 0, 1))
