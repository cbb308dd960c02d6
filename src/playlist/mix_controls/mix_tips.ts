import { part } from '../../core/markup'
import { _rotRect } from '../../core/page'
import { _TV_MODE } from '../../core/platform/platform'
import { store, stored } from '../../core/store'
import { currentMix } from '../../playback/crossfade/mix'
import { xfLength } from '../../playback/crossfade/settings'
import { playStateChanged } from '../../songs/events'
import { flashXfLength } from '../mini_bar/mix_zone'
import { panelToggled } from '../panel/panel'
import { _plSelMode } from '../selection'

// What can be held shows no sign of it. Each of these tells it once on a device.

const FLASH_MS = 2400

function show(id: string, key: string, ms: number) {
  if (stored(key) === '1') return false
  store(key, '1')
  const tip = part(id)
  tip.hidden = false
  const hide = () => {
    tip.hidden = true
    clearTimeout(timer)
    document.removeEventListener('pointerdown', hide, true)
  }
  const timer = setTimeout(hide, ms)
  document.addEventListener('pointerdown', hide, true)
  return true
}

function panelTips() {
  if (xfLength && show('#plXfTip', 'zv_xf_hint', 3600)) return
  const rows = document.querySelectorAll('#plList .pl-item').length
  const searches = !!part<HTMLInputElement>('#plSearchInput').value
  if (!part('#plXfTip').hidden || _plSelMode || rows < 2 || searches) return
  if (_TV_MODE) return // nobody points at a row there
  if (matchMedia('(pointer: fine)').matches)
    part('#plGesTip').textContent = '右键一行 → 更多操作 · 长按 / 拖拽可排序'
  show('#plGesTip', 'zv_pl_hint', 3800)
}

/** The bar leaves the picture after a while. */
const barShows = () => part('#miniBar').checkVisibility({ opacityProperty: true, visibilityProperty: true })

function barTip() {
  const { left, width, top } = _rotRect(part('#miniBar').getBoundingClientRect())
  if (!xfLength || width <= 40 || !barShows()) return
  const { style } = part('#mbXfTip')
  style.left = `${Math.round(left + width / 2)}px`
  style.top = `${Math.round(top - 10)}px`
  show('#mbXfTip', 'zv_mb_hint', 3600)
}

function flashLength() {
  const due = stored('zv_mb_hint') === '1' && stored('zv_xf_used') === '1' && stored('zv_mb_dur') !== '1'
  if (!xfLength || !due || currentMix() || !barShows() || !part('#mbXfTip').hidden) return
  store('zv_mb_dur', '1')
  flashXfLength(xfLength)
  setTimeout(flashXfLength, FLASH_MS, 0)
}

export function startMixTips() {
  let inPanel = 0
  panelToggled.on((open) => {
    clearTimeout(inPanel)
    if (open) inPanel = window.setTimeout(panelTips, 700)
    else for (const id of ['#plXfTip', '#plGesTip']) part(id).hidden = true
  })
  let bar = 0
  let length = 0
  // The bar is there from the start. What it can do with a song matters once there is one.
  playStateChanged.on((plays) => {
    clearTimeout(bar)
    clearTimeout(length)
    if (!plays) return
    bar = window.setTimeout(barTip, 900)
    length = window.setTimeout(flashLength, 1500)
  })
}
