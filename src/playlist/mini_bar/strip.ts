import { _hapt } from '../../core/haptics'
import { hold, type LetGo } from '../../core/long_press'
import { part } from '../../core/markup'
import { _rotXY } from '../../core/page'
import { hasRemote } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { clamp } from '../../core/text'
import { obstacleNow, startMix } from '../../playback/crossfade/crossfade'
import { currentMix } from '../../playback/crossfade/mix'
import { canMix } from '../../playback/crossfade/settings'
import { _plNext, _plPrev } from '../../playback/transport'
import { _plItems } from '../../songs/list'
import { MIXING } from '../mix_controls/mix_controls'
import { _mbRenderCards, cards, headFor, songOnCard } from './cards'

// The strip of three cards under the finger:
//
//   press ──6 px──▶ the strip follows ──lift──▶ slides to the neighbour ──190 ms──▶ that song plays, new cards
//     │                                   └───▶ springs back
//     ├─480 ms, middle card──▶ mixes into the next song at once
//     └─lift──▶ a tap: the middle card opens the list, the others play their song

const GAP = 8
const MOVED_PX = 6
/** A slow finger that far, or a fast one that got so far, turns to the neighbour. */
const FAR_PX = 45
const FLING_PX = 18
const FLING = 0.5
/** A finger that rests before it lifts no longer flings. */
const STILL_MS = 120
/** How much the strip still follows beyond the neighbour. */
const BEYOND = 0.35
const SLIDE_MS = 180
const COMMIT_MS = 190
const SPRING_MS = 220
const HOLD_MS = 480
const HELD_MS = 900

/** The finger on the strip. */
interface Press {
  id: number
  x: number
  y: number
  /** From one card to the next. */
  step: number
  card: HTMLElement | null
  moved: boolean
  /** px per ms between the last two moves, and when and where the last one was. */
  speed: number
  at: number
  lastX: number
  letGo: LetGo
  held: boolean
}
let press: Press | null = null
/** The card of the last press: with the pointer captured, its click lands on the strip itself. */
let tapped: HTMLElement | null = null
/** The step that waits for its slide. */
let pending: { dir: Dir; timer: number } | null = null
/** Until then a click belongs to the gesture that has just ended. */
let deafUntil = 0
/** 1 is the next song, -1 the previous. */
type Dir = 1 | -1

/** Moves the strip so far from its middle card, or from another one. */
function shift(dx: number, ms = 0, card = 1) {
  const { style } = part('#stripTrack')
  style.transition = ms ? `transform ${ms}ms var(--ease)` : 'none'
  style.transform = `translateX(calc(${-card} * (100% + ${GAP}px) + ${dx}px))`
}

/** The middle card, exactly. */
function _mbRest() {
  part('#stripVp').scrollLeft = 0 // a focused card may have scrolled it
  shift(0)
}

function play(dir: Dir) {
  const song = songOnCard(dir > 0 ? 2 : 0)
  if (dir > 0) _plNext(true)
  else _plPrev(true, true)
  headFor(song)
  _mbRenderCards()
}

function commit(dir: Dir) {
  shift(0, SLIDE_MS, 1 + dir)
  pending = { dir, timer: window.setTimeout(settle, COMMIT_MS) }
}
function settle() {
  if (!pending) return
  clearTimeout(pending.timer)
  const { dir } = pending
  pending = null
  play(dir)
  _mbRest()
}

function begin(e: PointerEvent) {
  if (press || e.button) return
  tapped = (e.target as Element).closest('.mb-card')
  if (!_plItems.length) return
  settle() // a second fling goes on from the new place
  const { x, y } = _rotXY(e)
  press = {
    id: e.pointerId,
    x,
    y,
    step: part('#stripVp').clientWidth + GAP,
    card: tapped,
    moved: false,
    speed: 0,
    at: e.timeStamp,
    lastX: x,
    letGo: () => false,
    held: false,
  }
  const middle = cards()[1]
  if (canMix && tapped && tapped === middle && _plItems.length > 1) {
    middle.classList.add('hold-armed')
    press.letGo = hold(e, HOLD_MS, () => press && mixNow(press, middle))
  }
  part('#stripVp').setPointerCapture(e.pointerId)
}

function follow(e: PointerEvent) {
  if (e.pointerId !== press?.id) return
  const { x, y } = _rotXY(e)
  const dx = x - press.x
  const ms = e.timeStamp - press.at
  if (ms > 0) {
    press.speed = (x - press.lastX) / ms
    press.at = e.timeStamp
    press.lastX = x
  }
  if (Math.hypot(dx, y - press.y) > MOVED_PX) press.moved = true
  if (press.moved) {
    endHold(press)
    e.preventDefault()
  }
  const most = clamp(dx, -press.step, press.step)
  shift(most + (dx - most) * BEYOND)
}

function finish(e: PointerEvent) {
  if (e.pointerId !== press?.id) return
  endHold(press, e)
  const { x, y, speed, at, moved, held } = press
  press = null
  const end = _rotXY(e)
  const dx = end.x - x
  const fling = e.timeStamp - at <= STILL_MS ? speed : 0
  if (moved || held) deafen(460)
  const far = Math.abs(dx) >= FAR_PX || (Math.abs(dx) >= FLING_PX && fling * Math.sign(dx) >= FLING)
  // A swipe up or down, askew, is none along the strip.
  if (far && Math.abs(dx) > Math.abs(end.y - y) && e.type === 'pointerup') {
    _hapt(10)
    commit(dx < 0 ? 1 : -1)
  } else shift(0, SPRING_MS)
}

const deafen = (ms: number) => {
  deafUntil = Math.max(deafUntil, performance.now() + ms)
}

function endHold(of: Press, e?: Event) {
  of.letGo(e)
  of.card?.classList.remove('hold-armed')
}

function mixNow(of: Press, card: HTMLElement) {
  endHold(of)
  of.held = true
  deafen(520)
  const obstacle = obstacleNow()
  const mixes = startMix()
  _hapt(mixes ? 14 : 6)
  if (mixes) {
    card.classList.add('holding')
    setTimeout(() => card.classList.remove('holding'), HELD_MS)
  } else if (currentMix()) setStatus(MIXING)
  else setStatus(`⚠️ 现在不能开始过渡：${obstacle}`)
}

/** `open`: what a tap on the middle card does. */
export function startStrip(open: () => void) {
  const strip = part('#stripVp')
  strip.addEventListener('pointerdown', begin)
  strip.addEventListener('pointermove', follow)
  strip.addEventListener('pointerup', finish)
  strip.addEventListener('pointercancel', finish)
  strip.addEventListener('click', (e) => {
    const card = (e.target as Element).closest('.mb-card') ?? tapped
    tapped = null
    if (performance.now() < deafUntil) return
    const all = cards()
    if (card === all[1]) open()
    else if (_plItems.length) play(card === all[0] ? -1 : 1)
  })
  strip.addEventListener('keydown', (e) => {
    const dir = { ArrowLeft: -1, ArrowRight: 1 }[e.key] as Dir | undefined
    // Remote controls move the focus with them.
    if (!dir || e.ctrlKey || e.metaKey || e.altKey || hasRemote) return
    e.preventDefault()
    if (_plItems.length) play(dir)
  })
  shift(0)
}
