import { hasRoomFor, keep, keepFlag } from '../../core/db/kept'
import { event } from '../../core/events'
import { setStatus, whenQuiet } from '../../core/status/status'
import { onStoredElsewhere, stored, storedFlag, storedJson } from '../../core/store'
import { isRecord } from '../../core/text'
import { beginTrial, broughtDown, endTrial } from '../../core/trial'
import { milkCN } from './names'
import type { MilkPreset } from './package'

// Which presets there are, and what the user thinks of them. A preset's own name is its key everywhere; the screen
// shows `milkCN` of it.
//
//   the pack ──┐
//   downloads ─┴► names ──scope──► milkNamesOf ──less the disliked──► milkPool ──► random, rotation, list

/** Where presets are taken from. `p` names the pack of a scope "pack". */
export interface MilkScope {
  k: 'all' | 'official' | 'other' | 'pack'
  p: string
}

const FAVS = 'zv_milk_fav'
const DISLIKES = 'zv_milk_dislike'
const ROT_FAV = 'zv_milk_rotfav'
const CUSTOM = 'zv_milk_custom'
const PACKS = 'zv_milk_packs'
const SCOPE = 'zv_milk_scope'
const SUSPECT = 'zv_milk_suspect'

/** Every preset by its name, once the pack has been loaded. */
export const presets = new Map<string, MilkPreset>()
export let milkScope: MilkScope = { k: 'all', p: '' }
/** The rotation keeps to the liked ones. */
export let rotFav = false
export const favs = new Set<string>()
export const dislikes = new Set<string>()

/** Likes, dislikes, scope or the presets themselves are others. */
export const milkListChanged = event('milkListChanged')

/** What was downloaded. Maps, since a name from outside may be "__proto__". */
const custom = new Map<string, MilkPreset>()
export const isDownload = (name: string) => custom.has(name)
const packs = new Map<string, string[]>()
/** Downloads that found no room in the storage: they are there until the page is left. */
const unsaved = new Set<string>()

const isList = Array.isArray
const texts = (list: unknown[]) => list.filter((one): one is string => typeof one === 'string')

function refill(set: Set<string>, key: string) {
  set.clear()
  for (const name of texts(storedJson<unknown[]>(key, [], isList))) set.add(name)
}

/** What is stored, and what only this page has. */
function readDownloads() {
  for (const name of custom.keys()) if (!unsaved.has(name)) custom.delete(name)
  for (const [pack, names] of packs) {
    const left = names.filter((name) => unsaved.has(name))
    if (left.length) packs.set(pack, left)
    else packs.delete(pack)
  }
  for (const [name, preset] of Object.entries(storedJson<Record<string, unknown>>(CUSTOM, {}, isRecord)))
    if (isRecord(preset)) custom.set(name, preset)
  for (const [pack, names] of Object.entries(storedJson<Record<string, unknown>>(PACKS, {}, isRecord)))
    if (isList(names)) packs.set(pack, [...new Set([...texts(names), ...(packs.get(pack) ?? [])])])
}

export function readMilkLibrary() {
  const readMarks = () => {
    refill(favs, FAVS)
    refill(dislikes, DISLIKES)
    rotFav = storedFlag(ROT_FAV)
    const { k, p } = storedJson<Partial<MilkScope>>(SCOPE, {}, isRecord)
    if (k === 'all' || k === 'official' || k === 'other' || k === 'pack')
      milkScope = { k, p: k === 'pack' ? String(p ?? '') : '' }
    milkListChanged()
  }
  readMarks()
  readDownloads()
  onStoredElsewhere([FAVS, DISLIKES, ROT_FAV, SCOPE], readMarks)
  onStoredElsewhere([CUSTOM, PACKS], readDownloads)
}

/** The pack's presets, and over them the downloaded ones. */
export function milkMerge(pack: Record<string, MilkPreset>) {
  presets.clear()
  for (const [name, preset] of [...Object.entries(pack), ...custom]) presets.set(name, preset)
}

export const milkPacks = (): ReadonlyMap<string, string[]> => packs

/** The presets of a scope, the disliked ones too, in the order of the table. */
export function milkNamesOf(k: MilkScope['k'], p = '') {
  const names = [...presets.keys()]
  if (k === 'official') return names.filter((name) => !custom.has(name))
  if (k === 'pack') {
    const own = new Set(packs.get(p))
    return names.filter((name) => own.has(name))
  }
  if (k !== 'other') return names
  const packed = new Set([...packs.values()].flat())
  return names.filter((name) => custom.has(name) && !packed.has(name))
}

export const milkPool = () =>
  milkNamesOf(milkScope.k, milkScope.p).filter((name) => !dislikes.has(name) && name !== resting)

export function milkScopeLabel({ k, p } = milkScope) {
  if (k === 'official') return '官方预设'
  if (k === 'other') return '其他已下载'
  return k === 'pack' ? p || '下载包' : '全部'
}

/** Takes another scope, if there is anything in it. */
export function chooseScope(scope: MilkScope) {
  const before = milkScope
  milkScope = scope
  const some = milkPool().length > 0
  if (some) keep(SCOPE, scope)
  else milkScope = before
  milkListChanged()
  return some
}

export function setRotFav(on: boolean) {
  rotFav = on
  keepFlag(ROT_FAV, on)
}

/** Liked, disliked, or neither: a preset is never both. */
export function markPreset(name: string, mark: 'like' | 'dislike' | null) {
  favs.delete(name)
  dislikes.delete(name)
  if (mark) (mark === 'like' ? favs : dislikes).add(name)
  keep(FAVS, [...favs])
  keep(DISLIKES, [...dislikes])
  milkListChanged()
}

// Downloads

const MOST = 24
const PACK_MOST = 40
const MINE = ' · 我的'

const clean = (text: unknown, most: number, fallback: string) =>
  String(text ?? '')
    .replace(/[<>\r\n\t]/g, '')
    .trim()
    .slice(0, most) || fallback

/** Presets in the older form carry their formulas as script, which is never run. */
export const isPlayable = (preset: unknown): preset is MilkPreset =>
  isRecord(preset) && 'init_eqs_eel' in preset

/** The name under which a download is stored. The pack's own presets keep theirs; a second download of the same preset
 *  replaces the first, but those of one download, `given`, never replace each other. */
function storedName(wish: unknown, given: Set<string>) {
  const short = clean(wish, MOST, '自定义奶滴')
  const isOwn = (name: string) => presets.has(name) && !custom.has(name)
  const mine = isOwn(short) ? MINE : ''
  for (let n = 1; ; n++) {
    const end = n > 1 ? `${mine} ${n}` : mine
    const name = short.slice(0, MOST - end.length) + end
    if (given.has(name) || isOwn(name)) continue
    given.add(name)
    return name
  }
}

interface Installed {
  /** The first preset's stored name, and all of them. */
  name: string
  names: string[]
  /** The pack's stored name; none for a single preset. */
  pack?: string
  /** False when the storage is full: they are gone when the page is left. */
  saved: boolean
}

/** Stores what the market's document holds. Throws when that is nothing to see. */
export function storeDownload(doc: unknown, label: unknown): Installed {
  const outer = isRecord(doc) ? doc : {}
  const config = isRecord(outer.config) ? outer.config : {}
  const given = new Set<string>()
  const add = (wish: unknown, preset: MilkPreset) => {
    const name = storedName(wish, given)
    custom.set(name, preset)
    presets.set(name, preset)
  }
  if (isRecord(config.presets)) {
    for (const [key, preset] of Object.entries(config.presets)) if (isPlayable(preset)) add(key, preset)
    if (!given.size) throw new Error('合集里没有可用的预设')
    const names = [...given]
    const pack = clean(label, PACK_MOST, '下载包')
    packs.set(pack, [...new Set([...(packs.get(pack) ?? []), ...names])])
    return { name: names[0] as string, names, pack, saved: saveDownloads(names) }
  }
  const preset = config.preset ?? outer.preset
  if (!isRecord(preset)) throw new Error('不是奶滴视觉 Mod（缺少 config.preset）')
  if (!isPlayable(preset)) throw new Error('这个预设是旧格式，无法播放')
  add(outer.name || label, preset)
  const names = [...given]
  return { name: names[0] as string, names, saved: saveDownloads(names) }
}

/** What finds no room stays in this page, and does not keep later ones from being stored. */
function saveDownloads(names: string[]) {
  for (const name of names) unsaved.delete(name)
  const kept = () => Object.fromEntries([...custom].filter(([name]) => !unsaved.has(name)))
  const keptPacks = () =>
    Object.fromEntries([...packs].map(([pack, list]) => [pack, list.filter((name) => !unsaved.has(name))]))
  if (hasRoomFor(CUSTOM, kept()) && keep(CUSTOM, kept()) && keep(PACKS, keptPacks())) return true
  for (const name of names) unsaved.add(name)
  keep(CUSTOM, kept())
  return false
}

/** Deletes a downloaded pack, or what is in none; presets that another pack has too stay. */
export function deleteDownloads(k: 'pack' | 'other', p = '') {
  const names = milkNamesOf(k, p)
  packs.delete(p)
  const packed = new Set([...packs.values()].flat())
  for (const name of names) {
    if (packed.has(name)) continue
    for (const known of [custom, presets, unsaved]) known.delete(name)
  }
  saveDownloads([...unsaved]) // there may be room for them now
  if (milkScope.k === k && milkScope.p === p) chooseScope({ k: 'all', p: '' })
  else milkListChanged()
}

/** It was on when the page went down, and stays away until the next start. */
let resting = ''
let tried = ''

/** Browsers are also killed for other reasons: only who brings the page down twice, and never gets through in between,
 *  is disliked. */
export async function judgeLastTrial() {
  const name = await broughtDown('milk')
  const isFirst = stored(SUSPECT) !== name
  resting = isFirst ? name : ''
  if (!name) return
  if (isFirst) return void keep(SUSPECT, name)
  markPreset(name, 'dislike')
  whenQuiet(() => setStatus(`⚠ 奶滴「${milkCN(name)}」上次让播放器卡住了，已加入不喜欢`))
}

/** Only what was downloaded is on trial. */
export function tryPreset(name: string) {
  endTrial('milk')
  if (tried && stored(SUSPECT) === tried) keep(SUSPECT, '') // the page is still there
  tried = name
  if (isDownload(name)) beginTrial('milk', name)
}
