import { features } from '../../audio/features'
import { micStream } from '../../audio/microphone'
import { _spectrumOn } from '../../audio/spectrum_mode'
import { keep, keepFlag, keptCompared } from '../../core/db/kept'
import { event } from '../../core/events'
import { every, seen, sounds } from '../../core/every'
import { hooks } from '../../core/hooks'
import { pageHidden, pageLeft, pageShown } from '../../core/page_life'
import { _LITE_MODE, inDesktopShell } from '../../core/platform/platform'
import { calm } from '../../core/rest'
import { setStatus } from '../../core/status/status'
import { stored, storedFlag } from '../../core/store'
import { _skErrText, clamp } from '../../core/text'
import { _plSpectrumOff, comeAlong } from '../../spectrum/switch'
import {
  chooseScope,
  dislikes,
  favs,
  isDownload,
  judgeLastTrial,
  type MilkScope,
  markPreset,
  milkListChanged,
  milkMerge,
  milkPool,
  milkScope,
  milkScopeLabel,
  readMilkLibrary,
  rotFav,
  setRotFav,
  storeDownload,
} from './library'
import { milkCN } from './names'
import {
  checkTap,
  loadWanted,
  milkActive,
  milkFellBack,
  milkRender,
  milkStuck,
  readMilkFx,
  showPreset,
  startVisual,
  stopVisual,
} from './visual'

// The MilkDrop visual in place of the stars:
//
//   off ──enable──► loading ──the first picture──► on ──disable, or the wave comes on──► off
//                      └────────failed───────────────────────────────────────────────────┘
//
// Settings row, preset browser, like bar and market stand in shell/milk.

const ON = 'zv_milkdrop'
const CURRENT = 'zv_milk_preset'
/** The page has its picture and its song by then. */
const AUTO_MS = 2500
const CHECK_MS = 3000
/** Seconds over which one preset becomes another: one that was picked, and one that comes by itself. */
export const PICK_BLEND = 1.6
const DRIFT_BLEND = 2.7
/** Beats between two changes. */
const BEATS = 48

/** The switch: also true while the visual is still to come after the page's start. */
export let milkOn = false
export let milkLoading = false
/** The preset's name, "" for none. */
export let curName = ''

/** On, off, loading, or another preset. */
export const milkChanged = event('milkChanged')

/** Only phones and computers have the visual, and not while they spare their strength. */
export const hasMilk = () =>
  !_LITE_MODE && (inDesktopShell || document.documentElement.matches('.zv-phone, .plat-pc'))

export function startMilk() {
  if (_LITE_MODE && storedFlag(ON)) keepFlag(ON, false)
  if (!hasMilk()) return
  const read = () => {
    if (milkLoading || milkActive()) return
    milkOn = storedFlag(ON)
    curName = stored(CURRENT) ?? ''
    milkChanged()
  }
  read()
  void keptCompared.then(read)
  readMilkLibrary()
  judged = judgeLastTrial()
  for (const left of [pageHidden, pageLeft]) left.on(() => rememberDownload(true))
  pageShown.on(() => rememberDownload(false))
  readMilkFx()
  hooks.milkActive = milkActive
  milkChanged.on(every(CHECK_MS, checkTap, () => milkActive() && seen() && (sounds() || !!micStream)))
  hooks.milkOff = disable
  milkFellBack.on((name) => {
    if (name) setCurrent(name)
    else loadRandomPreset()
  })
  milkStuck.on(() => void loadRandomPreset(PICK_BLEND))
  setTimeout(async () => {
    await judged // by then it is known, too, what was on
    if (milkOn && storedFlag(ON)) enable()
  }, AUTO_MS)
}

/** It is known which preset brought the page down. */
let judged = Promise.resolve()

export async function enable() {
  if (milkLoading || milkActive()) return
  milkLoading = true
  milkChanged()
  setStatus('🌀 正在加载奶滴…')
  try {
    await judged
    milkMerge(await startVisual())
    if (milkScope.k !== 'all' && !milkPool().length) chooseScope({ k: 'all', p: '' })
    if (!curName || dislikes.has(curName) || !applyPreset(curName)) loadRandomPreset()
    await loadWanted()
    milkRender()
    if (!milkActive()) return // the wave was switched on meanwhile
    // Only now: a visual that fails leaves the wave as it was.
    if (_spectrumOn) _plSpectrumOff(true)
    milkOn = true
    keepFlag(ON, true)
    scheduleRotate()
    setStatus('🌀 奶滴已开启：高配画面，直播里也会出现')
  } catch (error) {
    stopVisual()
    milkOn = false
    setStatus(`⚠ 奶滴加载失败：${_skErrText(error)}`)
  } finally {
    milkLoading = false
    milkChanged()
  }
}

export function disable() {
  stopVisual()
  milkOn = false
  scheduleRotate()
  keepFlag(ON, false)
  milkChanged()
  comeAlong()
  setStatus('🌀 奶滴已关闭，回到星空画面')
}

// Presets

/** Formulas can count, and hold the page after any time: the next start shows a download again only if the page was left
 *  in order. */
function rememberDownload(isLeft: boolean) {
  if (isDownload(curName)) keep(CURRENT, isLeft ? curName : '')
}

function setCurrent(name: string) {
  curName = name
  keep(CURRENT, name)
  rememberDownload(false)
  milkChanged()
  scheduleRotate()
}

/** Changes to a preset over that many seconds. True when it is on its way; one that then fails gives its place back. */
export function applyPreset(name: string, blend = 0) {
  if (!showPreset(name, blend)) return false
  setCurrent(name)
  return true
}

/** One of them, for the random button too. */
function applyOneOf(names: readonly string[], blend = 0) {
  const name = names[Math.floor(Math.random() * names.length)]
  return name !== undefined && applyPreset(name, blend)
}
const loadRandomPreset = (blend = 0) => applyOneOf(milkPool(), blend)
export const nextAtRandom = () => loadRandomPreset(DRIFT_BLEND)
export const nextOf = (names: readonly string[]) => applyOneOf(names, DRIFT_BLEND)

export function setMilkScope(k: MilkScope['k'], p = '') {
  if (!chooseScope({ k, p })) {
    setStatus('⚠ 这个预设范围里没有可用的预设')
    return false
  }
  const pool = milkPool()
  if (!pool.includes(curName)) applyOneOf(pool, PICK_BLEND)
  scheduleRotate()
  setStatus(`🌀 预设范围：${milkScopeLabel()}（${pool.length} 款）`)
  return true
}

// Rotation

let rotation = 0
/** The browser is open: the preset that the user looks at stays. */
let held = false
export const holdRotation = (on: boolean) => {
  held = on
}

/** A change every 48 beats, s. */
export function rotateSeconds() {
  const { bpm } = features
  return bpm >= 60 ? clamp(Math.round((BEATS * 60) / bpm), 20, 90) : 45
}

export function scheduleRotate() {
  clearTimeout(rotation)
  if (!milkOn) return
  rotation = window.setTimeout(() => {
    // Nobody looks: the next one would only be loaded.
    if (!held && !calm && seen()) rotatePreset()
    scheduleRotate()
  }, rotateSeconds() * 1000)
}

export function rotatePreset() {
  const pool = milkPool()
  nextOf(rotFav && favs.size ? pool.filter((name) => favs.has(name)) : pool)
}

export function toggleRotFav() {
  setRotFav(!rotFav)
  setStatus(rotFav ? '🌀 轮播：只在喜欢的预设里换' : '🌀 轮播：全部预设随机')
  scheduleRotate()
}

// Likes

/** Returns whether it is liked now. */
export function toggleLike(name: string) {
  markPreset(name, favs.has(name) ? null : 'like')
  return favs.has(name)
}

export function likeCurrent() {
  if (!curName) return false
  const liked = toggleLike(curName)
  setStatus(`${liked ? '♥ 已喜欢：' : '♡ 已取消喜欢：'}${milkCN(curName)}`)
  return liked
}

export function dislikeCurrent() {
  if (!curName) return false
  const name = milkCN(curName)
  markPreset(curName, 'dislike')
  const some = milkPool().length > 0
  if (some) loadRandomPreset(PICK_BLEND)
  setStatus(
    some
      ? `💔 已加入不喜欢：${name}（随机/轮播不再出现，可在「市场 → 不喜欢」恢复）`
      : '💔 所有预设都被标记为不喜欢，去「市场 → 不喜欢」恢复',
  )
  return true
}

export function restoreMilk(name: string) {
  if (!dislikes.has(name)) return false
  markPreset(name, null)
  setStatus(`♻ 已恢复：${milkCN(name)}，会重新出现在视觉动画预设里`)
  return true
}

// Downloads

/** Stores a preset, or a pack of them, and shows the first. Throws when there is nothing in it that can be shown. */
export function installMilkMod(doc: unknown, label?: string) {
  const { name, names, pack, saved } = storeDownload(doc, label)
  const applied = applyPreset(name, PICK_BLEND)
  if (milkScope.k !== 'all') setMilkScope(pack === undefined ? 'other' : 'pack', pack)
  milkListChanged()
  return pack === undefined ? { name, applied, saved } : { name, count: names.length, applied, pack, saved }
}
