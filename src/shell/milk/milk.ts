import { _imeBusyNow } from '../../core/ime'
import { layerOpen, openLayers } from '../../core/layers'
import { part } from '../../core/markup'
import { setStatus } from '../../core/status/status'
import { storedFlag } from '../../core/store'
import { dislikes, favs, milkPool, rotFav } from '../../render/milk/library'
import {
  curName,
  disable,
  dislikeCurrent,
  enable,
  hasMilk,
  installMilkMod,
  likeCurrent,
  milkChanged,
  milkLoading,
  milkOn,
  nextAtRandom,
  restoreMilk,
  rotatePreset,
  rotateSeconds,
} from '../../render/milk/milk'
import { milkCN } from '../../render/milk/names'
import { milkActive, milkCanvas, milkClock, milkFx, milkRender, setMilkFx } from '../../render/milk/visual'
import { switchRow } from '../settings/row'
import { browserOpen, closePanel, openPanel, startMilkBrowser } from './browser'
import { closeMilkFx, openMilkFx, startLikeBar, syncLikeBar } from './like_bar'
import { closeMilkMkt, startMilkMarket } from './market'

// The MilkDrop visual to the user: its row in the settings, its keys, and what scripts outside may ask of it.

const fx = {
  open: openMilkFx,
  close: closeMilkFx,
  get: () => ({ ...milkFx, open: layerOpen('milkFxPanel'), hooked: milkActive(), ...milkClock() }),
  set(wish: { speed?: unknown; scale?: unknown }) {
    setMilkFx(wish ?? {})
    return fx.get()
  },
  render: milkRender,
}

const api = {
  get active() {
    return milkActive()
  },
  get canvas() {
    return milkCanvas()
  },
  render: milkRender,
  off: disable,
  rotate: rotatePreset,
  rotateSeconds,
  rotFav: () => rotFav,
  prefs: {
    like: likeCurrent,
    dislike: dislikeCurrent,
    restore: restoreMilk,
    bar: syncLikeBar,
    list: () => [...dislikes],
    favs: () => [...favs],
    pool: milkPool,
  },
  fx,
}

declare global {
  interface Window {
    __zvMilk?: typeof api
    /** A back gesture of a shell: `fromX` is how far the finger had moved the card. */
    __zvMilkClose?: (fromX?: number) => void
    __zvMilkInstall?: typeof installMilkMod
  }
}

/** The user's switch for slow devices. It acts at the next start; until then it at least keeps the visual away. */
function refused() {
  if (!storedFlag('zv_lite_live')) return false
  setStatus('🪶 低性能模式已开启：奶滴暂不可用，先关掉「低性能模式」再来')
  return true
}

async function openBrowser() {
  if (milkLoading) return setStatus('🌀 奶滴正在加载，请稍等')
  const before = openLayers()
  if (!milkActive()) {
    if (refused()) return
    await enable()
  }
  // Loading takes a while: it comes over nothing that has been opened meanwhile.
  if (milkActive() && openLayers().every((id) => before.includes(id))) openPanel()
}

const FIELDS = 'input, textarea, select, [contenteditable]'

function onKey(e: KeyboardEvent) {
  if (!milkOn || browserOpen() || e.repeat || e.ctrlKey || e.metaKey || e.altKey || _imeBusyNow(null, e))
    return
  if (document.activeElement?.matches(FIELDS) || openLayers()[0] === 'dialog') return
  const key = e.key.toLowerCase()
  if (key !== 'n' && key !== 'p') return
  e.preventDefault()
  if (key === 'p') return void openBrowser()
  nextAtRandom()
  setStatus(`🌀 预设：${curName ? milkCN(curName) : '随机'}`)
}

export function startMilkPanels() {
  if (!hasMilk()) return
  const button = part<HTMLButtonElement>('#milkBtn')
  const paint = switchRow('milkRow', {
    on: () => milkOn,
    flip() {
      if (milkLoading) return
      if (milkOn) disable()
      else if (!refused()) void enable()
    },
    text: () => (milkOn ? milkCN(curName) || '开' : '关'),
    open: openBrowser,
  })
  milkChanged.on(() => {
    button.disabled = milkLoading
    paint()
    if (!milkActive()) {
      closePanel()
      closeMilkFx()
      closeMilkMkt()
    }
  })
  startMilkBrowser()
  startMilkMarket()
  startLikeBar()
  part('#mpFx').onclick = () => openMilkFx()
  document.addEventListener('keydown', onKey, true)

  window.__zvMilk = api
  window.__zvMilkClose = (fromX) => (layerOpen('milkMktBox') ? closeMilkMkt() : closePanel(fromX))
  window.__zvMilkInstall = installMilkMod
}
