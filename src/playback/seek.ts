import { hasSource, onPlayer } from '../audio/element'
import { _specSrc } from '../audio/spectrum_mode'
import { setText } from '../core/controls'
import { setStatus } from '../core/status/status'
import { _plFmt } from '../core/text'
import { listChanged, songSeeked } from '../songs/events'
import { _plItems } from '../songs/list'
import { _rtBgResumeAt } from './background'
import { _plPause, isPlaying } from './fades'
import { _rtBgPending, restoring } from './interrupted'
import { seekTo, songLength, songTime } from './position'
import { playRate, setPlayRate } from './rate'
import { _plResume } from './resume'
import { _plSavePlaybackState } from './snapshot'

// The panel's play button and seek slider. Other bars click the one and copy the other.

const byId = (id: string) => document.getElementById(id)
const slider = () => byId('ppSeek') as HTMLInputElement | null
/** Values of the slider from its beginning to its end. */
const STEPS = 1000
/** In realtime mode the touch itself resumes the song: the click that ends it must not pause it again. */
const SAME_TAP_MS = 1000
const HOLD_MS = 450

/** The user moves the slider. It keeps the focus afterwards, so that says nothing. */
let dragging = false

export function startSeek() {
  slider()?.addEventListener('input', () => {
    dragging = true
    fillSlider()
  })
  slider()?.addEventListener('change', _plSeekChange)
  const btn = byId('ppPlay')
  if (btn) {
    _ppHoldSpeedInit(btn) // first: it swallows the click that ends a hold
    btn.addEventListener('click', _plPlayBtnClick)
  }
  for (const type of ['timeupdate', 'seeking', 'loadedmetadata', 'emptied'] as const)
    onPlayer(type, showProgress)
  // A song that was only laid ready has a place too.
  songSeeked.on(showProgress)
  listChanged.on(showProgress)
}

function showProgress() {
  const [at, length] = [songTime(), songLength()]
  setText(byId('ppCur'), _plFmt(at))
  setText(byId('ppDur'), _plFmt(length))
  const el = slider()
  if (!el || dragging) return
  el.value = String(length ? Math.round((at / length) * STEPS) : 0)
  fillSlider()
}

function fillSlider() {
  const el = slider()
  el?.style.setProperty('--p', String((Number(el.value) / STEPS) * 100))
}

export function _plSeekChange() {
  dragging = false
  const length = songLength()
  if (!length) return showProgress()
  seekTo((Number(slider()?.value) / STEPS) * length)
  _plSavePlaybackState(true)
}

export function _plPlayBtnClick() {
  if (!_plItems.length && !restoring) return (byId('plAdd') ?? byId('localInput'))?.click()
  const realtime = _specSrc === 'rt'
  if (realtime && Date.now() - _rtBgResumeAt < SAME_TAP_MS) return
  // After a stay in the background the element may look as if it played.
  if (!isPlaying() || (realtime && _rtBgPending)) _plResume()
  else _plPause()
}

declare global {
  interface Window {
    /** For automation. `active` while the double speed is on, `prev` the speed that comes back. */
    __zvHoldSpeed: {
      readonly active: boolean
      readonly held: boolean
      readonly prev: number
      start(e: PointerEvent): void
      end(): void
    }
  }
}

/** Held down, the play button plays at double speed. */
export function _ppHoldSpeedInit(btn: HTMLElement) {
  let timer = 0
  let held = false
  let swallow = false
  let before = 1
  const start = (e: PointerEvent) => {
    if (e.button) return
    clearTimeout(timer)
    held = swallow = false
    timer = window.setTimeout(() => {
      if (!hasSource()) return
      held = true
      before = playRate
      if (before === 2) return
      setPlayRate(2)
      setStatus(`⏩ 长按 2x 倍速试听（松手恢复 ${before}x）`)
    }, HOLD_MS)
  }
  const end = () => {
    clearTimeout(timer)
    if (!held) return
    held = false
    swallow = true
    if (playRate === before) return
    setPlayRate(before)
    setStatus(`⏩ 已恢复 ${before}x`)
  }
  // The finger may have left the button.
  addEventListener('pointerup', end)
  addEventListener('pointercancel', end)
  btn.addEventListener('pointerdown', start)
  btn.addEventListener(
    'click',
    (e) => {
      if (!swallow) return
      swallow = false
      e.stopImmediatePropagation()
      e.preventDefault()
    },
    true,
  )
  window.__zvHoldSpeed = {
    get active() {
      return held && before !== 2
    },
    get held() {
      return held
    },
    get prev() {
      return before
    },
    start,
    end,
  }
}
