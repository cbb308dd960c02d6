import { afterEach, beforeAll, expect, test } from 'vitest'
import { startLostRelease } from './lost_release'
import { isHeld, letGo, startSliders } from './slide'

beforeAll(() => {
  startLostRelease()
  startSliders()
})
afterEach(() => document.documentElement.classList.remove('rot90'))

/** Its thumb goes 200 px, from 8 px behind its beginning on, and 24 steps. */
function makeSlider() {
  const slider = document.createElement('input')
  Object.assign(slider, { type: 'range', min: '-12', max: '12', value: '0', setPointerCapture() {} })
  slider.style.cssText = 'position: fixed; top: 50px; left: 50px; width: 216px; margin: 0'
  document.body.append(slider)
  const heard: string[] = []
  for (const type of ['input', 'change']) slider.addEventListener(type, () => heard.push(type + slider.value))
  const point = (type: string, [x, y]: readonly number[], pointerType = 'touch') => {
    const { left, top } = slider.getBoundingClientRect()
    const turned = document.documentElement.classList.contains('rot90')
    const [dx = 0, dy = 0] = turned ? [-(y ?? 0), x] : [x, y]
    const at = { clientX: left + dx, clientY: top + dy, bubbles: true, cancelable: true, pointerType }
    slider.dispatchEvent(new PointerEvent(`pointer${type}`, at))
  }
  return { slider, heard, point }
}

test.for([
  ['goes along it', [108, 5], [158, 9], 'up', ['input6', 'change6']],
  ['lifts where it came down', [158, 5], [159, 6], 'up', ['input6', 'change6']],
  ['scrolls', [158, 5], [150, -40], 'cancel', []],
  ['goes across it, and nothing scrolls', [158, 5], [150, -40], 'up', []],
  ['is taken by the system after all', [108, 5], [158, 5], 'cancel', ['input6', 'input0']],
] as const)('a finger that %s', ([, down, move, end, told]) => {
  for (const turned of [false, true]) {
    document.documentElement.classList.toggle('rot90', turned)
    const { slider, heard, point } = makeSlider()
    point('down', down)
    expect(heard).toEqual([])
    point('move', move)
    point(end, move)
    expect([heard, isHeld(slider)]).toEqual([told, false])
    slider.remove()
  }
})

test('a mouse sets what it presses; a slider whose thing has gone hears it no longer', () => {
  const { slider, heard, point } = makeSlider()
  point('down', [158, 5], 'mouse')
  expect([heard, isHeld(slider)]).toEqual([['input6'], true])
  letGo(slider)
  point('move', [58, 5], 'mouse')
  point('up', [58, 5], 'mouse')
  expect([heard, isHeld(slider)]).toEqual([['input6'], false])
})

test('a menu that opens under the held mouse leaves no slider that follows it', () => {
  const { slider, heard, point } = makeSlider()
  point('down', [158, 5], 'mouse')
  slider.dispatchEvent(new PointerEvent('lostpointercapture', { bubbles: true }))
  point('move', [58, 5], 'mouse')
  expect([heard, isHeld(slider)]).toEqual([['input6', 'input0'], false])
})
