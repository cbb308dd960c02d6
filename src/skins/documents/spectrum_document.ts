import { _spectrumOn } from '../../audio/spectrum_mode'
import { tellSaved } from '../../core/status/status'
import { isRecord } from '../../core/text'
import { _SPEC_DEFAULT, _specCfg, type SpectrumConfig, setSpec } from '../../spectrum/config'
import { _plToggleSpectrum } from '../../spectrum/switch'
import {
  _SPEC_META,
  _SPEC_META_SYS,
  _SPEC_MOD_META_BUILTIN,
  _SPEC_SYS_KEYS,
  type MetaGroup,
  type Scene,
  type SpectrumForm,
} from '../spectrum_forms'
import { _specModCurrentMeta, addSpecMod, type SpectrumModPack } from '../spectrum_mods'
import { docOf, headOf, type Imported, type ModDocument, packHead, type SchemaEntry } from './document'
import { SPECTRUM_GUIDE } from './guides'

/** One that may come from a stranger's document: see `MetaControl`. */
type Control = readonly unknown[]

const currentOf = (key: string) => {
  const value = (_specCfg as unknown as Record<string, unknown>)[key]
  return value ?? (_SPEC_DEFAULT as unknown as Record<string, unknown>)[key]
}

function schemaEntry(group: string, [key, label, type, a, b, c, unit]: Control): SchemaEntry {
  const entry = { label, group, type: String(type), sample: currentOf(String(key)) }
  if (type === 'range') return { ...entry, min: a, max: b, step: c, unit: unit ?? '' }
  return ['select', 'seg', 'palette'].includes(String(type)) ? { ...entry, options: a } : entry
}

/** Everything that an AI needs to make a wave. */
export function _specModFile(): ModDocument {
  const meta = _specModCurrentMeta()
  const controls = [..._SPEC_META_SYS, ...meta].flatMap(({ g, c }) =>
    (Array.isArray(c) ? c : [])
      .filter(Array.isArray)
      .map((control: Control) => [String(control[0]), schemaEntry(g, control)] as const),
  )
  return {
    ...headOf('spec', '频谱线'),
    docs: SPECTRUM_GUIDE,
    schema: Object.fromEntries(controls),
    meta,
    config: { ..._specCfg },
  }
}

/** The first control of that key. */
function _findInMeta(meta: readonly { c?: unknown }[], key: string): Control | null {
  for (const { c } of meta)
    for (const control of Array.isArray(c) ? c : [])
      if (Array.isArray(control) && control[0] === key) return control
  return null
}
const _specMetaFind = (key: string) => _findInMeta(_SPEC_META, key)

const NUMBERS = [
  'centerY',
  'marginX',
  'lineWidth',
  'glow',
  'ampLow',
  'ampMid',
  'ampHigh',
  'attack',
  'release',
].concat('starSpeed', 'bpmFollow')

const isScene = (value: unknown): value is Scene => isRecord(value) && Array.isArray(value.layers)

/** The value as this key may have it; undefined when it can be none. The built-in limits go before the document's own. */
function valueFor(key: string, value: unknown, meta: readonly MetaGroup[]) {
  if (key === 'viz') return isScene(value) ? value : undefined
  if (_SPEC_SYS_KEYS.includes(key)) return undefined
  const [, , type, a, b] = _specMetaFind(key) ?? _findInMeta(meta, key) ?? [key, '', 'select']
  if (type === 'range' || NUMBERS.includes(key)) {
    const number = Number(value)
    if (!Number.isFinite(number)) return undefined
    const raised = typeof a === 'number' ? Math.max(a, number) : number
    return typeof b === 'number' ? Math.min(b, raised) : raised
  }
  if (type !== 'select') return String(value)
  const options: unknown[] = Array.isArray(a) ? a : []
  const isChosen = (option: unknown) =>
    String(Array.isArray(option) && option.length === 2 ? option[0] : option) === String(value)
  return options.some(isChosen) ? value : undefined
}

const MOST_FORMS = 24

function formsOf(doc: Record<string, unknown>, { viz, vizId }: Record<string, unknown>): SpectrumForm[] {
  const forms = (Array.isArray(doc.forms) ? doc.forms : [])
    .filter((form) => typeof form?.v === 'string' && typeof form.label === 'string')
    .slice(0, MOST_FORMS)
    .map(({ v, label }) => ({ v, label }))
  if (forms.length) return forms
  if (isScene(viz) && viz.layers.length) return [{ v: 'custom', label: '自定义谱面' }]
  return [vizId ? { v: String(vizId), label: '内置谱面' } : { v: 'mirror', label: '镜像波动' }]
}

/** Puts the document's wave in force and stores it as a mod: never the values that belong to the device. Throws what is
 *  wrong with it, for the user. */
export function _specImportApply(given: unknown): Imported {
  const doc = docOf(given, 'spec')
  const config = isRecord(doc.config) ? doc.config : {}
  const declared = (Array.isArray(doc.meta) ? doc.meta : []).filter((group) => Array.isArray(group?.c))
  const taken = Object.keys(_SPEC_DEFAULT)
    .map((key) => [key, config[key] == null ? undefined : valueFor(key, config[key], declared)] as const)
    .filter(([, value]) => value !== undefined)
  const changes: Partial<SpectrumConfig> = Object.fromEntries(taken)
  // A name left from before would send the new scene away: it stands for a scene that a skin brings.
  if (changes.viz) changes.vizId = ''

  const saved = setSpec(changes)
  const pack: SpectrumModPack = {
    id: `m${Date.now().toString(36)}`,
    ...packHead(doc, '频谱Mod', taken.length),
    meta: declared.length ? declared : _SPEC_MOD_META_BUILTIN,
    config: { ..._specCfg },
    forms: formsOf(doc, config),
  }
  const fits = addSpecMod(pack) && saved
  if (!_spectrumOn) _plToggleSpectrum() // it is to be seen
  tellSaved(fits, `频谱 Mod 已导入并切换：「${pack.name}」（应用 ${taken.length} 项，系统参数保持）`)
  return { name: pack.name, fits }
}
