import { tellSaved } from '../../core/status/status'
import { clamp, isRecord } from '../../core/text'
import { _SKIN_META_BUILTIN, addSkinPack, type SkinPack } from '../packs'
import {
  _SKIN_DEFAULT,
  _SKIN_META_HIDE,
  _skinCfg,
  _skinCfgExportable,
  _skinCfgPublic,
  type SkinConfig,
} from '../skin_config'
import { docOf, headOf, type Imported, type ModDocument, packHead } from './document'
import { SKIN_GUIDE } from './guides'

const ABOUT: Readonly<Record<string, string>> = {
  stars: '星空背景（静态星+穿行银河）开关',
  meteor: '流星（穿行星线）开关',
  meteorSpeed: '星空飞行基础速度 0~1（越大越快）',
  bgImg:
    '背景图片：可填能用 HTTPS 打开的图片或 GIF 动图地址，不要图片就留空；用户自己的照片只存在本机，Mod 里一律留空',
  bgOp: '背景图片透明度 0~1',
  lyColor: '歌词普通行颜色（CSS 颜色）',
  lyActive: '歌词当前行高亮颜色（CSS 颜色）',
  lyOutline: '歌词深色描边强度 0~1.5',
}

/** Everything that an AI needs to make a skin. */
export const _skinModFile = (): ModDocument => ({
  ...headOf('skin', '皮肤'),
  meta: _SKIN_META_BUILTIN,
  docs: SKIN_GUIDE,
  schema: Object.fromEntries(
    Object.entries(_SKIN_DEFAULT)
      .filter(([key]) => !_SKIN_META_HIDE.has(key))
      .map(([key, value]) => [
        key,
        {
          type: typeof value === 'boolean' ? 'bool' : typeof value,
          desc: ABOUT[key] ?? '',
          current: _skinCfgExportable(key),
        },
      ]),
  ),
  config: _skinCfgPublic(),
})

const RANGES: Readonly<Record<string, readonly [number, number]>> = {
  meteorSpeed: [0, 1],
  meteorFollow: [0, 1.5],
  bgOp: [0, 1],
  lyOutline: [0, 1.5],
  lyStageLines: [3, 7],
  lyStageMotion: [0, 4],
}

/** The value as this key may have it; undefined when it can be none. */
function valueFor(key: string, value: unknown) {
  const range = RANGES[key]
  if (range) return Number.isFinite(Number(value)) ? clamp(Number(value), ...range) : undefined
  return typeof _SKIN_DEFAULT[key] === 'boolean' ? !!value : String(value).slice(0, 300)
}

/** Makes a skin pack of the document and wears it. Throws what is wrong with it, for the user. */
export function _skinImportApply(given: unknown): Imported {
  const doc = docOf(given, 'skin')
  const config = isRecord(doc.config) ? doc.config : {}
  const taken = Object.keys(_SKIN_DEFAULT)
    .map((key) => [key, config[key] == null ? undefined : valueFor(key, config[key])] as const)
    .filter(([, value]) => value !== undefined)
  const filled = (list: unknown) => (Array.isArray(list) && list.length ? list : undefined)
  const specForms = filled(doc.specForms)
  const pack: SkinPack = {
    id: `s${Date.now().toString(36)}`,
    ...packHead(doc, '皮肤', taken.length),
    meta: filled(doc.meta) ?? _SKIN_META_BUILTIN,
    ...(specForms && { specForms }),
    config: { ..._skinCfg, ...(Object.fromEntries(taken) as Partial<SkinConfig>) },
  }
  const fits = addSkinPack(pack)
  tellSaved(fits, `皮肤 Mod 已导入并切换：「${pack.name}」（${pack.note}）`)
  return { name: pack.name, fits }
}
