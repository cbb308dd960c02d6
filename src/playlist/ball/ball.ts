import { playerAudio } from '../../audio/element'
import { _hapt } from '../../core/haptics'
import { part } from '../../core/markup'
import { _rotXY } from '../../core/page'
import { _CAR_MODE, isComputer } from '../../core/platform/platform'
import { listChanged, playStateChanged, songStarted } from '../../songs/events'
import { currentKey } from '../../songs/list'
import { bassChanged } from '../../spectrum/frame_source'
import { coverOf, coversChanged } from '../../storage/covers'
import { panelOpen, setPlayerPanel } from '../panel/panel'

// The round button: a tap plays or pauses, a swipe up opens the song list, a swipe down or aside closes it.

/** Shorter moves are taps. */
const TH = 26
const SWALLOW_MS = 450
/** To a finger that slipped so far, the browser sends no click. */
const SLIP = 10

function _zvSyncBallIcon(playing: boolean) {
  const ball = part('#playerBtn')
  ball.classList.toggle('playing', playing)
  ball.ariaLabel = playing ? '暂停' : '播放'
  if (isComputer) ball.title = `${ball.ariaLabel}（空格键）`
}

/** What a swipe means. The bar is always open, so there is nothing to do towards it. Cars have the ball at the other
 *  side. */
export function _ballSwipeAction(dx: number, dy: number, isCar: boolean) {
  if (Math.abs(dx) > Math.abs(dy)) return dx < 0 !== isCar ? 'openBar' : 'closeBar'
  return dy < 0 ? 'openList' : 'closeList'
}

export function startBall() {
  const ball = part('#playerBtn')
  /** The finger on the ball; after one swipe it does no more. */
  let press: { id: number; x: number; y: number; far: number; swiped: boolean } | null = null
  /** Until then a click is the end of a swipe, or of a tap that has done its work. */
  let swallow = 0
  const tap = () => {
    _hapt(10)
    document.getElementById('ppPlay')?.click()
  }

  ball.addEventListener('pointerdown', (e) => {
    if (press || e.button) return
    press = { id: e.pointerId, ..._rotXY(e), far: 0, swiped: false }
    // Let go elsewhere, a mouse would click on the picture, which closes the list.
    ball.setPointerCapture(e.pointerId)
  })
  ball.addEventListener('pointermove', (e) => {
    if (!press || press.swiped || press.id !== e.pointerId) return
    const { x, y } = _rotXY(e)
    const [dx, dy] = [x - press.x, y - press.y]
    press.far = Math.max(press.far, Math.abs(dx), Math.abs(dy))
    if (press.far < TH) return
    press.swiped = true
    const action = _ballSwipeAction(dx, dy, _CAR_MODE)
    if (action === 'openList' && !panelOpen()) setPlayerPanel(true)
    if (action === 'closeBar' || (action === 'closeList' && panelOpen())) setPlayerPanel(false)
  })
  for (const type of ['pointerup', 'pointercancel'] as const)
    ball.addEventListener(type, (e) => {
      if (press?.id !== e.pointerId) return
      const slipped = !press.swiped && e.type === 'pointerup' && press.far > SLIP
      if (slipped) tap()
      if (press.swiped || slipped) swallow = performance.now() + SWALLOW_MS
      press = null
    })

  ball.onclick = () => {
    const swiped = performance.now() < swallow
    swallow = 0
    if (!swiped) tap()
  }
  bassChanged.on((bass) => ball.style.setProperty('--b', String(bass)))
  playStateChanged.on(_zvSyncBallIcon)
  const picture = part<HTMLImageElement>('.zv-ball')
  const plain = picture.src
  const paint = () => {
    const src = coverOf(currentKey()) || plain
    if (picture.src !== src) picture.src = src
  }
  for (const event of [songStarted, listChanged, coversChanged]) event.on(paint)
  _zvSyncBallIcon(!playerAudio.paused)
}
