import { keep } from '../core/db/kept'
import { storedJson } from '../core/store'
import { isRecord } from '../core/text'
import { _SPEC_DEFAULT, _specCfg, type SpectrumConfig, setSpec } from '../spectrum/config'
import { skinPackId } from './packs'
import { _SKIN_DEFAULT, _skinCfg, _skinSave, replaceSkin, type SkinConfig, skinReplaced } from './skin_config'

// Presets: everything that can be set about the picture, under a name. Each skin pack has its own list.

const _SK_PRE_KEY = 'zv_skinpresets_v1'

export interface SkinPreset {
  name: string
  skin: Partial<SkinConfig>
  spec: Partial<SpectrumConfig>
}

/** Whole scenes; what they leave out has its default. */
export const _SK_OFFICIAL_PRESETS: readonly SkinPreset[] = [
  {
    name: 'DJ模式',
    skin: { meteorSpeed: 0.4, meteorFollow: 0.85, bgOp: 0.3, lyColor: '#ffb8e1', lyOutline: 1.4 },
    spec: {
      centerY: 0.48,
      marginX: 0.03,
      lineWidth: 2,
      glow: 2.2,
      ampLow: 0.52,
      ampMid: 0.3,
      ampHigh: 0.22,
      cutLow: 0.1,
      cutMid: 0.42,
      attack: 0.9,
      release: 0.78,
      gateAttack: 0.32,
      gateRelease: 0.1,
      gamma: 0.5,
      tilt: 1.6,
      runDecay: 0.99,
      gateLow: -68,
      gateHigh: -54,
      sens: 2.2,
      palette: 'neon',
    },
  },
  { name: '标准模式', skin: {}, spec: {} },
  {
    name: '轻音乐模式',
    skin: { meteorSpeed: 0.08, meteorFollow: 0.1, bgOp: 0.55, lyColor: '#d6f5e8', lyOutline: 0.6 },
    spec: {
      centerY: 0.52,
      marginX: 0.06,
      lineWidth: 1.2,
      glow: 0.8,
      ampLow: 0.22,
      ampMid: 0.24,
      ampHigh: 0.2,
      cutLow: 0.15,
      cutMid: 0.5,
      attack: 0.18,
      release: 0.1,
      gateAttack: 0.1,
      gateRelease: 0.04,
      frameRate: 45,
      fftSize: 2048,
      analyserSmooth: 0.3,
      gamma: 0.85,
      tilt: 0.9,
      runDecay: 0.998,
      gateLow: -60,
      gateHigh: -48,
      sens: 0.85,
      palette: 'aurora',
    },
  },
]
export const _skIsOfficial = (name: string) => _SK_OFFICIAL_PRESETS.some((preset) => preset.name === name)

const lists = () => storedJson<Record<string, unknown>>(_SK_PRE_KEY, {}, isRecord)

/** The current pack's own presets, in the order in which they were saved. */
export function _skPreAll(): SkinPreset[] {
  const list = lists()[skinPackId()]
  return Array.isArray(list) ? list.filter((preset) => typeof preset?.name === 'string') : []
}
const _skPreStore = (list: readonly SkinPreset[]) => keep(_SK_PRE_KEY, { ...lists(), [skinPackId()]: list })

/** Saves what is in force now, in place of the preset of that name. Returns the name that it has got, and whether it was
 *  stored. */
export function savePreset(wish: string) {
  const list = _skPreAll()
  const taken = (one: string) => list.some((preset) => preset.name === one)
  let name = wish.trim().slice(0, 24)
  for (let n = list.length + 1; !name; n++) if (!taken(`预设${n}`)) name = `预设${n}`
  if (_skIsOfficial(name)) name += '（自建）'
  const preset = structuredClone({ name, skin: _skinCfg, spec: _specCfg })
  const at = list.findIndex((one) => one.name === name)
  list.splice(at < 0 ? list.length : at, 1, preset)
  return { name, count: list.length, fits: _skPreStore(list) }
}

export const deletePreset = (name: string) =>
  _skPreStore(_skPreAll().filter((preset) => preset.name !== name))

/** False when there is none of that name. */
export function _skPreApply(name: string) {
  const preset = [..._SK_OFFICIAL_PRESETS, ..._skPreAll()].find((one) => one.name === name)
  if (!preset) return false
  // The pack's own variables are no part of an official look: they stay as they are.
  const own = Object.fromEntries(
    Object.entries(_skinCfg).filter(([key]) => !Object.hasOwn(_SKIN_DEFAULT, key)),
  )
  replaceSkin({ ...(_skIsOfficial(name) && own), ...preset.skin })
  _skinSave()
  setSpec({ ..._SPEC_DEFAULT, ...structuredClone(preset.spec) })
  skinReplaced()
  return true
}
