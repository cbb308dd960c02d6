import { onPlayer, playerAudio } from '../../audio/element'
import { setText } from '../../core/controls'
import { _hapt } from '../../core/haptics'
import { part } from '../../core/markup'
import { pointIn } from '../../core/page'
import { _TV_MODE } from '../../core/platform/platform'
import { isHeld, letGo, slide } from '../../core/slide'
import { _plFmt, clamp } from '../../core/text'
import { seekTo, shownLength, songLength, songTime } from '../../playback/position'
import { songChanging, songSeeked } from '../../songs/events'
import { currentItem } from '../../songs/list'
import { _MB_RSAFE, _mbSyncXfZone } from './mix_zone'

// The line below the bar: how much of the song has played, and the way to any place in it.

/** So near its left end the song begins anew. */
const START_PX = 12
/** The line still opens: its width would put the press somewhere else. */
const OPENING_MS = 320

/** What a pointer on the line has felt and seen. */
interface Seek {
  /** The last tenth of the song, -1 before the first. */
  step: number
  /** The song's length as it is shown; unknown for a moment while one song hands over to the next. */
  length: number
  /** At which end it is held. */
  end: '' | 'left' | 'right'
}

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
  line().ariaValueText = `${_plFmt(songTime())} / ${_plFmt(shownLength())}`
}

export function _mbSyncProgress() {
  if (!isHeld(line())) {
    const length = songLength()
    paint(length ? songTime() / length : 0)
  }
  _mbSyncXfZone()
}

/** The last place that a seek reaches. */
const mostOf = (width: number) => Math.max(0, width - _MB_RSAFE)

function _mbSeekAt(seeking: Seek, e: PointerEvent) {
  const { x, width } = pointIn(line(), e)
  const most = mostOf(width)
  const dx = clamp(x, 0, most)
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

function bubble(now: Seek, share: number, width: number) {
  now.length = shownLength() || now.length
  const at = share * (songLength() || now.length)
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
    const { x, width } = pointIn(el, e)
    if (x >= width - _MB_RSAFE || !currentItem() || performance.now() - openedAt() < OPENING_MS) return
    const seeking: Seek = { step: -1, length: 0, end: '' }
    slide(e, el, {
      begin() {
        const from = songTime()
        return () => moveTo(from)
      },
      to: (now) => _mbSeekAt(seeking, now),
      end: _mbSyncProgress,
    })
    e.stopPropagation()
  })
  el.addEventListener('keydown', (e) => {
    if (!/^(Home|End)$/.test(e.key) || !songLength()) return
    const { offsetWidth: width } = el
    seekTo(e.key === 'Home' ? 0 : (songLength() * mostOf(width)) / width)
    e.preventDefault()
  })
  for (const type of ['timeupdate', 'seeking', 'loadedmetadata', 'emptied'] as const)
    onPlayer(type, _mbSyncProgress)
  songSeeked.on(arrived)
  songSeeked.on(_mbSyncProgress)
  songChanging.on(() => {
    next = null
    letGo(el) // it was meant for the old song
  })
}
