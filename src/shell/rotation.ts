import { event } from '../core/events'
import { happenedIn } from '../core/layers'
import { resize } from '../core/layout/layout'
import { _isRot90, isLandscape } from '../core/page'
import { _isAndroid, _isIOS, inPhoneApp } from '../core/platform/platform'
import { setStatus } from '../core/status/status'
import { storedFlag, storeFlag } from '../core/store'
import { switchRow } from './settings/row'

// Landscape for phones that do not turn by themselves. The system's own lock comes first; where it is refused the page's
// body turns (`rot90`).
//
//   upright ──on──► lock granted: real landscape ──the browser ends the lock──┐
//      ▲       └──► refused, or no answer in time: the body turns ◄───────────┘
//      └──off── from both

const KEY = 'zv_rot90'
const ANSWER_MS = 700
const TURN_MS = 350
const TAP_MS = 450
const TAP_PX = 22
/** Whoever taps there three times means something else. */
const NO_TAPS = 'button, input, select, textarea, [role=slider], .row, .pl-item, .mb-card, .abt-ver'

declare global {
  interface AndroidBridge {
    /** "1" or "0" */
    isAutoRotateOn(): unknown
  }
}

/** The user wants landscape. */
let wanted = false
/** The system's lock is in force. */
export let _rotReal = false
const rotationChanged = event('rotationChanged')

const screenLies = () => screen.orientation?.type.startsWith('landscape') ?? isLandscape()
const unlock = () => {
  try {
    screen.orientation.unlock()
  } catch {}
}

function turnBody(on: boolean) {
  document.documentElement.classList.toggle('rot90', on)
  resize()
}

/** Asks the system for landscape. */
async function _tryRealLock(): Promise<boolean> {
  const { orientation } = screen as { orientation?: { lock?(to: string): Promise<void> | undefined } }
  const locked = (async () => {
    const request = orientation?.lock?.('landscape')
    await request
    return !!request
  })().catch(() => false)
  const late = new Promise<null>((resolve) => setTimeout(resolve, ANSWER_MS, null))
  const answer = await Promise.race([locked, late])
  if (answer !== null) return answer
  void locked.then((granted) => granted && lateLock())
  return false
}

function lateLock() {
  if (!wanted) return unlock()
  if (!screenLies()) return
  _rotReal = true
  turnBody(false)
}

export async function _rotApply(on: boolean) {
  wanted = on
  rotationChanged()
  if (!on) {
    if (_rotReal) unlock()
    _rotReal = false
    return turnBody(false)
  }
  const granted = await _tryRealLock()
  // Switched off while the system was asked.
  if (!wanted) return granted && unlock()
  _rotReal = granted
  // A phone that lies by itself already shows what is wanted.
  turnBody(!granted && !((_isAndroid || _isIOS) && screenLies()))
  if (granted) setTimeout(resize, TURN_MS) // after the system's own animation
}

/** Browsers end the lock with fullscreen: then the body turns. A phone that lies by itself needs neither. */
function onScreenTurned() {
  if (!wanted) return
  if (screenLies() === !_isRot90()) return
  if (!screenLies()) _rotReal = false
  turnBody(!screenLies())
}

function toggle() {
  const on = !wanted
  storeFlag(KEY, on)
  setStatus(on ? '🔄 已强制横屏（把手机横过来拿）' : '📱 已恢复竖屏')
  void _rotApply(on)
}

function _sysAutoRotateOff() {
  try {
    const answer = String(window.zvAndroid?.isAutoRotateOn?.())
    if (answer === '0' || answer === '1') return answer === '0'
  } catch {}
  return !isLandscape()
}

let taps: { at: number; x: number; y: number }[] = []

/** Three taps on one spot. */
function onTouchEnd(e: TouchEvent) {
  const touch = e.changedTouches[0]
  if (!touch || isLandscape() || happenedIn(e, NO_TAPS)) return
  const tap = { at: e.timeStamp, x: touch.clientX, y: touch.clientY }
  taps = [...taps.filter(({ at }) => tap.at - at < TAP_MS), tap]
  const [first] = taps
  if (!first || taps.length < 3) return
  const near = Math.abs(tap.x - first.x) < TAP_PX && Math.abs(tap.y - first.y) < TAP_PX
  taps = near ? [] : [tap]
  if (!near) return
  if (inPhoneApp && !_sysAutoRotateOff()) setStatus('📱 系统「自动旋转」已开启：把手机横过来拿即可')
  else toggle()
}

export function startRotation() {
  switchRow('rotRow', {
    on: () => wanted,
    flip: toggle,
    hint: () => (wanted ? '恢复竖屏' : '强制横屏（手机未开自动旋转也能横过来用）'),
    changed: [rotationChanged],
  })
  screen.orientation?.addEventListener('change', onScreenTurned)
  if (_isIOS || inPhoneApp) document.addEventListener('touchend', onTouchEnd, { passive: true })
  if (storedFlag(KEY)) void _rotApply(true)
}
