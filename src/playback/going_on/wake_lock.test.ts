import { expect, test, vi } from 'vitest'
import { hooks } from '../../core/hooks'
import { setRest } from '../../core/rest'
import { _zvTimerSet } from '../by_itself/timer'
import { _wakeDrop, _wakeSync, wakeLockState } from './wake_lock'

test('one lock is held however often it is asked for, and a refused one is asked for again at the next touch', async () => {
  let held = 0
  const lock = () => {
    held++
    return Object.assign(new EventTarget(), {
      release: async () => void held--,
    }) as unknown as WakeLockSentinel
  }
  const request = vi.spyOn(navigator.wakeLock, 'request').mockRejectedValueOnce(new Error('low battery'))
  request.mockImplementation(async () => lock())
  hooks.lyricsShown = () => true

  await _wakeSync()
  expect(wakeLockState()).toBe('off')
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
  expect(request).toHaveBeenCalledOnce()
  document.dispatchEvent(new PointerEvent('pointerdown'))
  await Promise.all([_wakeSync(), _wakeSync()])
  await expect.poll(() => held).toBe(1)

  _wakeDrop()
  expect(held).toBe(0)
  // Hidden while the browser still thinks about it.
  const asking = _wakeSync()
  hooks.lyricsShown = () => false
  await asking
  expect([held, wakeLockState()]).toEqual([0, 'off'])
})

test('the screen may go dark at rest, unless the page is to ring', async () => {
  vi.spyOn(navigator.wakeLock, 'request').mockImplementation(
    async () => Object.assign(new EventTarget(), { release: async () => {} }) as unknown as WakeLockSentinel,
  )
  hooks.lyricsShown = () => true
  await _wakeSync()
  expect(wakeLockState()).toBe('screen')
  setRest(true, true)
  await _wakeSync()
  expect(wakeLockState()).toBe('off')
  _zvTimerSet('07:30', 'daily', true)
  await _wakeSync()
  expect(wakeLockState()).toBe('screen')
  hooks.lyricsShown = undefined
  setRest(false, false)
  _wakeDrop()
})
