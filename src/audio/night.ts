import { event } from '../core/events'
import { storedFlag, storeFlag } from '../core/store'
import { _rt } from './chain'

// The night mode: loud passages are held down. Behind the analyser, so that what is measured and tapped stays as it was.

declare global {
  interface Window {
    __zvNightMode: typeof nightHook
  }
}

export let _zvNight = false
export const nightChanged = event('nightChanged')
/** Always in the chain once made; only its settings change. */
let _nightComp: DynamicsCompressorNode | null = null

const NIGHT = { threshold: -24, knee: 24, ratio: 4 }
const TRANSPARENT = { threshold: 0, knee: 0, ratio: 1 }
/** Browsers make up for what these settings take away. Undone, quiet passages keep their level. */
const MAKE_UP_DB = 4.262
/** Behind the compressor. */
let nightOut: GainNode | null = null
const nightLevel = () => (_zvNight ? 10 ** (-MAKE_UP_DB / 20) : 1)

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

export function setNight(on: boolean) {
  _zvNight = !!on
  storeFlag('zv_night', _zvNight)
  _applyNightParams()
  nightChanged()
}

function _applyNightParams() {
  if (!_nightComp) return
  const { threshold, knee, ratio } = _zvNight ? NIGHT : TRANSPARENT
  _nightComp.threshold.value = threshold
  _nightComp.knee.value = knee
  _nightComp.ratio.value = ratio
  if (nightOut) nightOut.gain.value = nightLevel()
}

export function nightGain(ctx: BaseAudioContext): GainNode {
  if (nightOut?.context !== ctx) nightOut = new GainNode(ctx, { gain: nightLevel() })
  return nightOut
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

export function startNight() {
  _zvNight = storedFlag('zv_night')
  window.__zvNightMode = nightHook
}
