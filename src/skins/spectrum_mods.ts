import { hasRoomFor, keep } from '../core/db/kept'
import { event } from '../core/events'
import { onStoredElsewhere, stored, storedJson } from '../core/store'
import { isRecord } from '../core/text'
import { _SPEC_DEFAULT, _specCfg, type SpectrumConfig, setSpec } from '../spectrum/config'
import {
  _SPEC_MOD_FORMS_BUILTIN,
  _SPEC_MOD_META_BUILTIN,
  _SPEC_SYS_KEYS,
  type MetaGroup,
  type SpectrumForm,
} from './spectrum_forms'

// Spectrum mods: named looks of the wave, each with its own controls in the console. An import makes them.

const PACKS = 'zv_specmods'
const CURRENT = 'zv_specmod_cur'
const MOST = 30

export interface SpectrumModPack {
  id: string
  name: string
  meta?: readonly MetaGroup[]
  /** The whole record at the time of the import. Its system keys belong to this device and are never put back. */
  config: Partial<SpectrumConfig>
  forms?: readonly SpectrumForm[]
  ts?: string
  note?: string
  builtin?: boolean
}

/** Another mod is the current one, or the list is another. */
export const specModChanged = event('specModChanged')

/** Imported ones, the oldest first. */
export const _specModAll = () => storedJson<SpectrumModPack[]>(PACKS, [], Array.isArray).filter(isRecord)
/** Tells whether they fit. */
const _specModStore = (packs: readonly SpectrumModPack[]) => keep(PACKS, packs)

export const _specModBuiltin = (): SpectrumModPack => ({
  id: 'builtin',
  name: 'QiravoDJ 默认',
  meta: _SPEC_MOD_META_BUILTIN,
  config: Object.fromEntries(
    _SPEC_MOD_META_BUILTIN.flatMap(({ c }) =>
      c.map(([key]) => [key, _SPEC_DEFAULT[key as keyof SpectrumConfig]]),
    ),
  ),
  forms: _SPEC_MOD_FORMS_BUILTIN,
  builtin: true,
})

export const _specModCurrentPack = () =>
  _specModAll().find(({ id }) => id === stored(CURRENT)) ?? _specModBuiltin()

export function _specModCurrentMeta(): readonly MetaGroup[] {
  const { meta } = _specModCurrentPack()
  return Array.isArray(meta) && meta.length ? meta : _SPEC_MOD_META_BUILTIN
}

/** Stores a new mod as the current one; the oldest makes room. Its values are in force already. */
export function addSpecMod(pack: SpectrumModPack) {
  const all = [..._specModAll(), pack].slice(-MOST)
  const fits = hasRoomFor(PACKS, all) && _specModStore(all)
  if (fits) keep(CURRENT, pack.id)
  specModChanged()
  return fits
}

/** Puts a stored mod in force: its look, never its calibration. */
export function chooseSpecMod(pack: SpectrumModPack) {
  keep(CURRENT, pack.id)
  const look = Object.entries(pack.config ?? {}).filter(
    ([key]) => Object.hasOwn(_SPEC_DEFAULT, key) && !_SPEC_SYS_KEYS.includes(key),
  )
  // The built-in one names no shape, so that the user's style stays; but the scene of another mod leaves with it.
  const leaves = pack.builtin && _specCfg.shape === 'custom' && !_specCfg.vizId
  setSpec({ ...Object.fromEntries(look), ...(leaves && { shape: 'mirror', viz: null }) })
  specModChanged()
}

export function startSpecMods() {
  onStoredElsewhere([PACKS, CURRENT], () => specModChanged())
}
