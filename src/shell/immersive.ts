import { event } from '../core/events'
import { askLayer, inLayer, layerOpen, openLayers } from '../core/layers'
import { hasRemote } from '../core/platform/platform'
import { advised } from '../core/status/status'
import { setSettings, settingsOpen } from './settings/settings'

// The picture has the screen to itself:
//
//   controls shown ──10 s without mouse, tap, key or wheel, nothing open──▶ immersive
//        ▲         ──fullscreen key, double tap (closes what is open)─────▶     │
//        └───────── mouse, tap (not the one that entered), key, wheel ──────────┘
//
// Televisions and cars never go there: a remote control cannot tap the picture.

declare global {
  interface Event {
    /** This click has just opened a panel: it closes none. */
    __zvKeepPanels?: boolean
    /** This click has just entered the immersive mode: it does not end it. */
    __zvKeepImmersive?: boolean
  }
}

const _IMM_IDLE_MS = 10_000
const HIDE_MS = 3000
/** A finger that lands beside the hidden gear means the gear. */
const NEAR = 8
/** A hand that leaves the mouse after it entered the mode does not end it. */
const LET_GO_MS = 1500

let _immIdleTimer = 0
let _showBtnTimer = 0
let _immKeepUntil = 0
let entered = 0

/** The controls have just stepped aside. */
export const immersed = event('immersed')
const isImmersive = () => document.body.classList.contains('zv-immersive')

/** A panel is in use. The list of lyrics is not: people leave it open to sing along. */
const _immBusy = () => openLayers().some((id) => id !== 'lyricsAllPanel')

/** `force` closes what is open first; without it a busy screen stays as it is. */
export function _immEnter(force = false) {
  if (hasRemote) return
  if (force) {
    if (layerOpen('playerPanel')) askLayer('playerPanel', 'giveWay')
    if (settingsOpen()) setSettings(false)
  } else if (_immBusy()) return
  if (force) entered = performance.now()
  document.body.classList.add('zv-immersive')
  immersed()
}
export const _immWake = () => document.body.classList.remove('zv-immersive')

/** Something was touched: the quiet seconds begin anew. */
export function _immKick() {
  clearTimeout(_immIdleTimer)
  _immIdleTimer = window.setTimeout(_immEnter, _IMM_IDLE_MS)
}
/** Keeps a fresh immersive mode from the taps that belong to the gesture that entered it. */
export const _immHold = (ms?: number) => {
  _immKeepUntil = performance.now() + (ms || 500)
}

const wakes = (e?: Event) => !e?.__zvKeepImmersive && performance.now() >= _immKeepUntil

/** The user is there: shows the controls, and hides them again unless they are in use. */
export function nudgeImmersive(e?: Event) {
  if (wakes(e)) _immWake()
  _immKick()
  autoHide(false)
  clearTimeout(_showBtnTimer)
  _showBtnTimer = window.setTimeout(() => {
    // What belongs to the mini bar stays with it.
    const barOpen = document.body.classList.contains('mb-open')
    if (!barOpen && !layerOpen('playerPanel') && !settingsOpen()) autoHide(true)
  }, HIDE_MS)
}

function autoHide(on: boolean) {
  for (const id of ['playerBtn', 'ui', 'milkLikeBar'])
    document.getElementById(id)?.classList.toggle('auto-hide', on)
}

/** A tap where the hidden gear lies shows the controls and opens the settings at once. */
function _onWakeClick(e: MouseEvent) {
  const hidden = document.getElementById('ui')?.classList.contains('auto-hide') || (isImmersive() && wakes(e))
  nudgeImmersive(e)
  if (!hidden || inLayer(e) || !nearGear(e)) return
  e.__zvKeepPanels = true
  setSettings(true)
}

function nearGear({ clientX: x, clientY: y }: MouseEvent) {
  const r = document.getElementById('settingsBtn')?.getBoundingClientRect()
  return !!r && x >= r.left - NEAR && x <= r.right + NEAR && y >= r.top - NEAR && y <= r.bottom + NEAR
}

/** Before the taps outside: their handler reads this one's mark. */
export function startImmersive() {
  document.addEventListener('click', _onWakeClick)
  const wake = () => {
    _immWake()
    _immKick()
  }
  document.addEventListener('keydown', wake, true)
  // Whoever comes back from the system's file chooser was away for longer than the quiet seconds.
  for (const type of ['change', 'cancel', 'drop']) document.addEventListener(type, wake, true)
  advised.on(wake)
  document.addEventListener('wheel', wake, { capture: true, passive: true })
  // Swipes are no clicks, and whoever holds a button down for long still uses it.
  document.addEventListener('pointerdown', () => clearTimeout(_immIdleTimer), true)
  document.addEventListener('pointerup', _immKick, true)
  document.addEventListener('pointercancel', _immKick, true)
  document.addEventListener('pointermove', (e) => {
    // Browsers also report a resting mouse whenever something moves beneath it.
    if (e.pointerType !== 'mouse' || !(e.movementX || e.movementY)) return
    if (performance.now() - entered > LET_GO_MS) wake()
  })
  _immKick()
}
