import { beforeEach, expect, test } from 'vitest'
import { part } from '../../core/markup'
import { setItems } from '../../songs/list'
import { _plTab, setDragging } from '../list_state'
import { setPlayerPanel } from '../panel/panel'
import { startRender } from '../render'
import { _plSwipeInit } from './pager'
import { showTab, startTabs } from './tabs'

Object.defineProperty(navigator, 'maxTouchPoints', { value: 1 })

const shots = () => document.querySelectorAll('.pg-shot').length
const send = (type: string, el: Element, clientX = 0, clientY = 0) => {
  const touches = type === 'touchend' ? [] : [new Touch({ identifier: 1, target: el, clientX, clientY })]
  el.dispatchEvent(new TouchEvent(type, { touches, bubbles: true, cancelable: true, composed: true }))
}
function swipe(el: Element, path: readonly (readonly [number, number])[]) {
  send('touchstart', el, 300, 300)
  for (const [x, y] of path) send('touchmove', el, 300 + x, 300 + y)
  const seen = shots()
  send('touchend', el)
  return seen
}

beforeEach(() => {
  startRender()
  startTabs()
  _plSwipeInit()
  setItems([{ name: 'song', size: 1 }], -1)
  showTab('all')
  setPlayerPanel(true)
})

test.each([
  [
    'far enough to the left',
    [
      [-30, 2],
      [-70, 5],
    ],
    'recent',
  ],
  [
    'to the right, round the ring',
    [
      [30, 2],
      [70, 5],
    ],
    'online',
  ],
  [
    'too short',
    [
      [-30, 0],
      [-50, 0],
    ],
    'all',
  ],
  [
    'down first: the list scrolls',
    [
      [9, 10],
      [-200, 10],
    ],
    'all',
  ],
] as const)('a swipe %s', async (_, path, tab) => {
  const row = part('.pl-item')
  swipe(row, path)
  expect(_plTab).toBe(tab)
  await expect.poll(() => shots()).toBe(0)
  expect(getComputedStyle(part('#plList')).visibility).toBe('visible')
})

test('the pages follow the finger, but not while it moves a row or a control', () => {
  const path = [
    [-30, 0],
    [-90, 0],
  ] as const
  expect(swipe(part('#ppSeek'), path)).toBe(0)
  setDragging(true)
  expect(swipe(part('.pl-item'), path)).toBe(0)
  setDragging(false)
  expect(swipe(part('.pl-item'), path)).toBe(2)
})
