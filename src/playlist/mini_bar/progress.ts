import { onPlayer, playerAudio } from '../../audio/element'
import { setText } from '../../core/controls'
import { _hapt } from '../../core/haptics'
import { part } from '../../core/markup'
import { _rotRect, _rotXY } from '../../core/page'
import { _TV_MODE } from '../../core/platform/platform'
import { _plFmt, clamp } from '../../core/text'
import { seekTo, songLength, songTime } from '../../playback/position'
import { songChanging, songSeeked } from '../../songs/events'
import { currentItem } from '../../songs/list'
import { _MB_RSAFE, _mbSyncXfZone } from './mix_zone'

// The line below the bar: how much of the song has played, and the way to any place in it.

/** So near its left end the song begins anew. */
const START_PX = 12
/** The line still opens: its width would put the press somewhere else. */
const OPENING_MS = 320

/** The finger on the line. */
let seeking: {
  id: number
  /** The last tenth of the song that it felt, -1 before the first. */
  step: number
  /** The song's length; unknown for a moment while one song hands over to the next. */
  length: number
  /** At which end it is held. */
  end: '' | 'left' | 'right'
} | null = null

const line = () => part('#mbProgress')

function paint(share: number) {
  const percent = `${(clamp(share, 0, 1) * 100).toFixed(2)}%`
  const fill = part('#mbFill')
  if (fill.style.width === percent) return
  fill.style.width = percent
  const knob = part('#mbKnob')
  knob.style.left = percent
  knob.classList.toggle('on', share > 0.004) // it would hang over the line's end
  const whole = String(Math.round(share * 100))
  if (line().ariaValueNow === whole) return
  line().ariaValueNow = whole
  line().ariaValueText = `${_plFmt(songTime())} / ${_plFmt(songLength())}`
}

export function _mbSyncProgress() {
  if (!seeking) {
    const length = songLength()
    paint(length ? songTime() / length : 0)
  }
  _mbSyncXfZone()
}

function _mbSeekAt(e: PointerEvent) {
  if (!seeking) return
  const r = _rotRect(line().getBoundingClientRect())
  const width = Math.max(1, r.width)
  const most = Math.max(0, width - _MB_RSAFE)
  const dx = clamp(_rotXY(e).x - r.left, 0, most)
  const end = dx <= START_PX ? 'left' : dx >= most - 0.5 ? 'right' : ''
  if (end && end !== seeking.end) _hapt(end === 'left' ? 14 : 8)
  seeking.end = end
  const share = end === 'left' ? 0 : dx / width

  if (songLength()) moveTo(share * songLength())
  paint(share)
  bubble(seeking, share, width)
}

/** Where the finger is by now, while the player is still on its way to where it was. */
let next: number | null = null

function moveTo(sec: number) {
  if (playerAudio.seeking) next = sec
  else seekTo(sec)
}

function arrived() {
  if (next !== null) seekTo(next)
  next = null
}

function bubble(now: NonNullable<typeof seeking>, share: number, width: number) {
  now.length = songLength() || now.length
  const at = share * now.length
  setText(part('#mbSeekBubT'), now.length ? _plFmt(at) : `${Math.round(share * 100)}%`)
  setText(part('#mbSeekBubD'), now.length ? _plFmt(now.length) : '—')
  setText(part('#mbSeekBubR'), now.length ? `−${_plFmt(now.length - at)}` : '')
  const el = part('#mbSeekBub')
  const half = el.offsetWidth / 2
  el.style.left = `${clamp(share * width, half, Math.max(half, width - half)).toFixed(1)}px`
  const step = Math.round(share * 10)
  if (now.step >= 0 && now.step !== step) _hapt(8)
  now.step = step
}

/** `openedAt`: when the bar came up, by the page's clock. */
export function startProgress(openedAt: () => number) {
  const el = line()
  el.style.setProperty('--mb-rsafe', `${_MB_RSAFE}px`)
  // A remote control's arrows move on from here; they cannot seek.
  if (_TV_MODE) el.removeAttribute('tabindex')

  el.addEventListener('pointerdown', (e) => {
    const r = _rotRect(el.getBoundingClientRect())
    const dead = _rotXY(e).x >= r.right - _MB_RSAFE
    if (seeking || e.button || dead || !currentItem() || performance.now() - openedAt() < OPENING_MS) return
    seeking = { id: e.pointerId, step: -1, length: 0, end: '' }
    el.classList.add('drag', 'seeking')
    el.setPointerCapture(e.pointerId)
    _mbSeekAt(e)
    e.preventDefault()
    e.stopPropagation()
  })
  el.addEventListener('pointermove', (e) => {
    if (e.pointerId !== seeking?.id) return
    _mbSeekAt(e)
    e.preventDefault()
  })
  const stopSeek = (e: PointerEvent) => {
    if (e.pointerId !== seeking?.id) return
    seeking = null
    el.classList.remove('drag', 'seeking')
    _mbSyncProgress()
  }
  for (const type of ['pointerup', 'pointercancel'] as const) el.addEventListener(type, stopSeek)

  for (const type of ['timeupdate', 'seeking', 'loadedmetadata', 'emptied'] as const)
    onPlayer(type, _mbSyncProgress)
  songSeeked.on(arrived)
  songSeeked.on(_mbSyncProgress)
  songChanging.on(() => {
    next = null
  })
}
