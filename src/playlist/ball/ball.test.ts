import { expect, test, vi } from 'vitest'
import { startElement } from '../../audio/element'
import { part } from '../../core/markup'
import { startPanel } from '../panel/panel'
import { startRender } from '../render'
import { _ballSwipeAction, startBall } from './ball'

test('swipes open and close the list, and never play or pause', () => {
  expect(
    [false, true].map((car) => [
      _ballSwipeAction(-30, 9, car),
      _ballSwipeAction(30, 9, car),
      _ballSwipeAction(-30, -30, car),
      _ballSwipeAction(9, 30, car),
    ]),
  ).toEqual([
    ['openBar', 'closeBar', 'openList', 'closeList'],
    ['closeBar', 'openBar', 'openList', 'closeList'],
  ])

  startElement()
  startRender()
  startPanel()
  startBall()
  const ball = part('#playerBtn')
  ball.setPointerCapture = () => {}
  const play = vi.fn()
  part('#ppPlay').onclick = play
  const drag = (dy: number, click = true) => {
    for (const [type, y] of [
      ['down', 800],
      ['move', 800 + dy],
      ['up', 800 + dy],
    ] as const)
      ball.dispatchEvent(new PointerEvent(`pointer${type}`, { pointerId: 3, clientX: 350, clientY: y }))
    if (click) ball.click()
    return [part('#playerPanel').matches('.show'), play.mock.calls.length]
  }
  expect([drag(-25), drag(-30), drag(-30), drag(30), drag(30), drag(3)]).toEqual([
    [false, 1],
    [true, 1],
    [true, 1],
    [false, 1],
    [false, 1],
    [false, 2],
  ])
  expect(drag(20, false)).toEqual([false, 3]) // a thumb that slips: browsers send no click
})
