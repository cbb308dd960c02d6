import { setAutoSpecClosed, setSpectrumOn } from '../audio/spectrum_mode'
import { part } from '../core/markup'
import { _CAR_MODE, _TV_MODE, inDesktopShell } from '../core/platform/platform'
import { calm, everyFrame, restChanged } from '../core/rest'
import { setStatus, whenQuiet } from '../core/status/status'
import { storedFlag, storedInTab, storeFlag, storeInTab } from '../core/store'
import { disable } from '../render/milk/milk'
import { milkActive } from '../render/milk/visual'
import { switchRow } from '../shell/settings/row'
import { onAir } from './card'
import { checkLive } from './relay'
import { enterLive } from './room'

// Slow devices watch a broadcast rather than draw by themselves. The light way of drawing comes with the next start.

const KEY = 'zv_lite_live'
/** In this tab a broadcast was entered already. */
const ENTERED = 'zv_lite_entered'
const SWITCH_MS = 600
const START_MS = 3000
const WINDOW_MS = 5000
const SLOW_FPS = 18
const SLOW_WINDOWS = 2

const isOn = () => storedFlag(KEY)

let closedMilk = false
const sayOn = () =>
  setStatus(
    closedMilk
      ? '🪶 低性能模式已开启：奶滴已关闭，本地只留轻量画面'
      : '🪶 低性能模式已开启：当前没有直播，保持本地轻量画面',
  )

function apply() {
  setSpectrumOn(false)
  setAutoSpecClosed(true)
}

async function autoEnter() {
  if (!isOn() || onAir || storedInTab(ENTERED) === '1') return
  if (!(await checkLive())) return sayOn()
  storeInTab(ENTERED, '1')
  void enterLive()
}

function flip(on: boolean) {
  storeFlag(KEY, on)
  if (!on) return setStatus('🪶 低性能模式已关闭：恢复本地完整渲染（重启后星空恢复满配）')
  apply()
  closedMilk = milkActive()
  if (closedMilk) disable()
  storeInTab(ENTERED, '0')
  sayOn()
  setTimeout(autoEnter, SWITCH_MS)
}

/** Counts slow windows in a row. Takes the frames of one and its length, ms; true when it is time to say so. */
export function slowCounter() {
  let slow = 0
  return (frames: number, ms: number) => {
    slow = (frames * 1000) / ms < SLOW_FPS ? slow + 1 : 0
    return slow >= SLOW_WINDOWS
  }
}

function watchFrames() {
  const isSlow = slowCounter()
  let frames = 0
  let since = performance.now()
  const anew = () => {
    frames = 0
    since = performance.now()
  }
  const end = everyFrame((now) => {
    if (document.hidden || calm) return anew()
    frames++
    if (now - since < WINDOW_MS) return
    const slow = isSlow(frames, now - since)
    anew()
    if (!slow || isOn() || onAir) return
    end()
    part('#liteLiveRow').classList.add('suggest')
    whenQuiet(() => setStatus('🪶 当前设备较卡：可在设置「直播与设备」里打开「低性能模式」，看直播间更流畅'))
  })
  // Frames stop with a hidden page and at rest: the time until the next one says nothing.
  document.addEventListener('visibilitychange', anew)
  restChanged.on(anew)
}

export function startLiteMode() {
  if (inDesktopShell) return
  switchRow('liteLiveRow', { on: isOn, flip, text: () => (isOn() ? '看直播' : '本地') })
  if (isOn()) {
    apply()
    setTimeout(autoEnter, START_MS)
  }
  if (!_TV_MODE && !_CAR_MODE) watchFrames()
}
