import { expect, onTestFinished, test, vi } from 'vitest'
import { startElement } from '../../audio/element'
import { _setVolume } from '../../audio/output'
import { startVolumeBar } from './volume_bar'

test('slider, wheel and mute button follow the volume and set it', () => {
  document.body.insertAdjacentHTML(
    'beforeend',
    '<input type="range" id="ppVol"><output id="ppVolVal"></output><button id="ppVolIcon"></button>',
  )
  startElement()
  _setVolume(0.99, false)
  startVolumeBar()
  const slider = document.getElementById('ppVol') as HTMLInputElement
  const mute = document.getElementById('ppVolIcon') as HTMLElement
  const shown = () => [slider.value, document.getElementById('ppVolVal')?.textContent, mute.ariaPressed]
  const wheel = (turn: WheelEventInit) =>
    slider.dispatchEvent(new WheelEvent('wheel', { cancelable: true, ...turn }))

  expect(shown()).toEqual(['99', '99%', 'false'])
  wheel({ deltaX: -1, shiftKey: true }) // as browsers send an upward turn
  expect(shown()).toEqual(['100', '100%', 'false'])
  wheel({ deltaY: 1 })
  wheel({ deltaY: 1, ctrlKey: true })
  expect(shown()).toEqual(['98', '98%', 'false'])
  mute.click()
  expect(shown()).toEqual(['0', '0%', 'true'])
  mute.click()
  expect(shown()).toEqual(['98', '98%', 'false'])
  const slideTo = (value: string) => {
    slider.value = value
    slider.dispatchEvent(new Event('input'))
  }
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  slideTo('60')
  vi.advanceTimersByTime(1000)
  for (const value of ['35', '1', '0']) slideTo(value)
  expect(localStorage.getItem('zv_volume')).toBe('0')
  mute.click()
  expect(shown()).toEqual(['60', '60%', 'false'])
})
