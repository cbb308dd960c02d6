import { hooks } from '../../core/hooks'
import { addLayer } from '../../core/layers'
import { _setLvStrip } from '../../core/layout/layout'
import { part } from '../../core/markup'
import { _rotRect } from '../../core/page'
import { hidePanel, isShown, showPanel } from '../../core/panel'
import { _CAR_MODE } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { leFmt } from '../../core/text'
import { ruler } from '../../lyrics/clock'
import { lockShown } from '../../lyrics/lock_monitor'
import { _plCurLocks, _plLocksSave, _plResolveOverlaps } from '../../lyrics/locks'
import { shiftLyrics } from '../../lyrics/lyric_state'
import { currentItem, currentKey } from '../../songs/list'
import { openRow } from '../settings/row'
import { setSettings } from '../settings/settings'
import {
  _lvSpanBounds,
  _lvSpanToU,
  firstSpan,
  HAND,
  length,
  scrollTo,
  secondsOf,
  setFollow,
  song,
  trackHeight,
  view,
  watchSong,
} from './axis'
import { headPlace, layBlocks, lvSetSel, segments } from './blocks'
import { startGestures } from './gestures'

// The page on which the playing song's locked lyrics are corrected: their words, their lines' times, and the stretches
// of the song that they cover.

/** Where the playhead stands while the axis follows it. */
const LEAD = 0.35
const TICKS = [5, 10, 15, 30, 60, 120, 300, 600, 900, 1800, 3600, 7200]
const TICK_PX = 56

const pageEl = () => part('#lockVEdit')
const isOpen = () => isShown(pageEl())

/** The next frame of the open page. */
let frame = 0
let toSettings = false

/** `back`: to where a step back leads. */
export function lvOpen(back: 'settings' | 'picture') {
  if (_CAR_MODE || isOpen()) return
  if (!currentItem()) return setStatus('⚠️ 请先在播放器里播放歌曲')
  toSettings = back === 'settings'
  // What was moved for this play only would mislead who corrects the lock by what he hears.
  if (ruler?.by === 'lock') shiftLyrics(0)
  watchSong()
  lvSetSel(null)
  if (!segments().length) lvSetSel(lockShown())
  const record = _plCurLocks()
  if (_plResolveOverlaps(record)) {
    _plLocksSave()
    setStatus('✂️ 检测到歌词篇叠加，已自动截断（可拖动各篇拉杆微调）')
  }
  if (!segments().length) setStatus('⚠ 暂无歌词，请先识别或搜索')

  _setLvStrip(true)
  setSettings(false)
  // After a tap or a gesture nobody needs to see where the keyboard is.
  const focusVisible = !!document.activeElement?.matches(':focus-visible')
  showPanel(pageEl(), part('#lvDone'), { modal: true, focusVisible })
  tall = 0
  firstSpan(ruler?.seg ?? segments()[0])
  setFollow(true)
  const draw = () => {
    frame = requestAnimationFrame(draw)
    lvFrame()
  }
  draw()
}

/** To the picture. */
function lvClose() {
  if (!isOpen()) return
  cancelAnimationFrame(frame)
  _setLvStrip(false)
  hidePanel(pageEl())
}

/** To where it was opened from. */
function _lvBack() {
  lvClose()
  if (toSettings) setSettings(true)
}

/** Writes a style only when it is another one. */
function style(el: HTMLElement, name: 'transform' | 'height', value: string) {
  if (el.style[name] !== value) el.style[name] = value
}

/** The track's height, and the field that is written in, in the last frame. */
let tall = 0
let field: Element | null = null

function lvFrame() {
  const before = field
  field = document.activeElement?.closest('.lv-line') ?? null
  if (song.key === currentKey()) watchSong()
  else if (!field) {
    // Who writes keeps his song, whatever plays by then.
    watchSong()
    setFollow(true)
  }
  // The line would run away from who writes in it.
  if (field && field !== before) setFollow(false)
  const height = trackHeight()
  // A phone's keyboard makes the page lower. It shows less of the song then, and not all of it smaller.
  const resized = tall && height !== tall
  if (resized) view.span = Math.min((view.span * height) / tall, _lvSpanBounds(length()).hi)
  tall = height
  scrollTo(view.follow ? song.at - LEAD * view.span : view.win)
  const scale = height / view.span
  const count = layBlocks()
  style(part('#lvSheet'), 'transform', `translateY(${(-view.win * scale).toFixed(2)}px)`)
  style(part('#lvPlayhead'), 'transform', `translateY(${(headPlace(scale) - view.win * scale).toFixed(2)}px)`)
  if (part('#lvEmpty').hidden !== count > 0) part('#lvEmpty').hidden = count > 0
  drawRuler(scale)
  if (field && (resized || field !== before)) bringInSight(field)

  const dur = length()
  const thumb = (id: string, share: number) => {
    const el = part(id)
    const room = (el.parentElement as HTMLElement).clientHeight
    const least = Number.parseFloat(getComputedStyle(el).minHeight) || 0
    const size = Math.max(least, Math.min(room, (view.span / dur) * room))
    style(el, 'height', `${size.toFixed(1)}px`)
    style(el, 'transform', `translateY(${(share * (room - size)).toFixed(1)}px)`)
  }
  thumb('#lvSbThumb', Math.min(1, view.win / Math.max(0.001, dur - view.span)))
  thumb('#lvZoomThumb', _lvSpanToU(view.span, _lvSpanBounds(dur)))
}

function bringInSight(row: Element) {
  const track = _rotRect(part('#lvTrack').getBoundingClientRect())
  const { top, bottom } = _rotRect(row.getBoundingClientRect())
  const beyond = Math.min(0, top - track.top) + Math.max(0, bottom - track.bottom)
  if (!beyond) return
  setFollow(false)
  scrollTo(view.win + secondsOf(beyond))
}

let ruled = ''
/** Ticks of the stretch in sight, and of one more on each side: they move with the sheet. */
function drawRuler(scale: number) {
  const step = TICKS.find((sec) => sec * scale >= TICK_PX) ?? 7200
  const first = Math.floor(view.win / step)
  const known = `${step} ${first} ${scale}`
  if (known === ruled) return
  ruled = known
  const ticks: HTMLElement[] = []
  for (let i = first; i * step < view.win + view.span + step; i++) {
    const tick = document.createElement('div')
    const label = document.createElement('div')
    tick.className = 'lv-tick major'
    label.className = 'lv-tick-lbl num'
    label.textContent = leFmt(i * step)
    for (const el of [tick, label]) el.style.top = `${i * step * scale}px`
    ticks.push(tick, label)
  }
  part('#lvRuler').replaceChildren(...ticks)
}

export function startLockEditor() {
  pageEl().style.setProperty('--hand', `${HAND}px`)
  openRow('leDetail', { open: () => lvOpen('settings') })
  part('#lvBack').onclick = _lvBack
  part('#lvDone').onclick = lvClose
  part('#lvFollow').onclick = () => setFollow(!view.follow)
  startGestures(_lvBack)
  addLayer('lockVEdit', { back: _lvBack, escape: _lvBack, page: true })
  hooks.openLockEditor = () => lvOpen('picture')
}
