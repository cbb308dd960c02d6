import { keep } from '../core/db/kept'
import { event } from '../core/events'
import { stirred } from '../core/rest'
import { store, stored, storedJson } from '../core/store'
import { isRecord } from '../core/text'

export const SKIN_KEY = 'zv_skin'
const SPEED_MOVED = 'zv_skin_speed_moved'

/** How the background and the lyrics look. A skin pack may add variables of its own, which its scenes read. */
export interface SkinConfig {
  /** The fixed stars, and those that fly towards the viewer. */
  stars: boolean
  meteor: boolean
  meteorSpeed: number
  /** Nothing reads these two any more; stored records and packs keep them. */
  meteorFollow: number
  react: boolean
  /** Background picture: none, an address, or "idb:" with a key of the local file store. */
  bgImg: string
  bgOp: number
  lyColor: string
  /** Colour of the line that is sung. */
  lyActive: string
  lyOutline: number
  /** Upright lines in the middle of the screen instead of flying ones. */
  lyStage: boolean
  lyStageLines: number
  lyStageMotion: number
  /** The picture jumps a little closer at each beat. */
  camBeat: boolean
  [variable: string]: unknown
}

export const _SKIN_DEFAULT: Readonly<SkinConfig> = {
  stars: true,
  meteor: true,
  meteorSpeed: 0.18,
  meteorFollow: 0.4,
  react: true,
  bgImg: '',
  bgOp: 0.4,
  lyColor: '#cee2fc',
  lyActive: '#ffffff',
  lyOutline: 1,
  lyStage: false,
  lyStageLines: 5,
  lyStageMotion: 1,
  camBeat: false,
}
/** Stored, but never shown or exported. */
export const _SKIN_META_HIDE: ReadonlySet<string> = new Set(['meteorFollow', 'react'])

/** The record in force. Packs and presets replace it: read it anew at every use. */
export let _skinCfg: Readonly<SkinConfig> = { ..._SKIN_DEFAULT }

/** A skin pack, a preset, an import or another tab has put other values in force, or another pack: whoever shows any of
 *  them paints it anew. Fired when all of them are in place. */
export const skinReplaced = event('skinReplaced')

/** Changes some of its values, for now. */
export function changeSkin(change: Partial<SkinConfig>) {
  _skinCfg = { ..._skinCfg, ...change }
  stirred()
}
/** Puts other values in force in place of all; what is missing has its default. */
export function replaceSkin(values: Partial<SkinConfig>) {
  _skinCfg = { ..._SKIN_DEFAULT, ...values }
  stirred()
}
/** Changes some of its values and stores them all. Tells whether they fit. */
export function _skinSave(change: Partial<SkinConfig> = {}) {
  changeSkin(change)
  return keep(SKIN_KEY, _skinCfg)
}

export function startSkinConfig() {
  loadSkin()
  takeOldSpeed()
}
export const loadSkin = () => replaceSkin(storedJson<Partial<SkinConfig>>(SKIN_KEY, {}, isRecord))

/** The stars' speed once belonged to the spectrum. It moves here a single time: who later sets the default speed
 *  again means it. */
function takeOldSpeed() {
  if (stored(SPEED_MOVED) !== null) return
  store(SPEED_MOVED, '1')
  if (_skinCfg.meteorSpeed !== _SKIN_DEFAULT.meteorSpeed) return
  const { starSpeed, bpmFollow } = storedJson<Record<string, unknown>>('zv_speccfg', {}, isRecord)
  if (typeof starSpeed !== 'number' && typeof bpmFollow !== 'number') return
  _skinSave({
    ...(typeof starSpeed === 'number' && { meteorSpeed: starSpeed }),
    ...(typeof bpmFollow === 'number' && { meteorFollow: bpmFollow }),
  })
}

/** A value as it may leave this device: a picture stored here means nothing elsewhere. */
export function _skinCfgExportable(key: string): unknown {
  const value = _skinCfg[key]
  return key === 'bgImg' && /^(idb|data):/i.test(String(value)) ? '' : value
}

export const _skinCfgPublic = () =>
  Object.fromEntries(
    Object.keys(_skinCfg)
      .filter((key) => !_SKIN_META_HIDE.has(key))
      .map((key) => [key, _skinCfgExportable(key)]),
  )
