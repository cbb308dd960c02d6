import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startLayout } from '../core/layout/layout'
import { _isRot90 } from '../core/page'
import { _rotApply, _rotReal, startRotation } from './rotation'

beforeEach(() => {
  localStorage.clear()
  startLayout()
})
afterEach(async () => {
  await _rotApply(false)
  vi.restoreAllMocks()
  vi.useRealTimers()
})

/** The system's lock: what it answers, and how often it was released. */
function system(answer: () => Promise<void>) {
  const lock = vi.fn(answer)
  const unlock = vi.fn()
  const turned = { type: 'landscape-primary', lock, unlock, addEventListener() {} }
  vi.spyOn(screen, 'orientation', 'get').mockReturnValue(turned as unknown as ScreenOrientation)
  return unlock
}

test('refused, the lock leaves the turning to the page; granted, it is released when switched off', async () => {
  system(() => Promise.reject())
  await _rotApply(true)
  expect([_isRot90(), _rotReal, document.body.offsetWidth]).toEqual([true, false, innerHeight])
  const unlock = system(() => Promise.resolve())
  await _rotApply(true)
  expect([_isRot90(), _rotReal]).toEqual([false, true])
  await _rotApply(false)
  expect(unlock).toHaveBeenCalledOnce()
})

test.for([true, false])('a lock that is granted late; still wanted: %s', async (wanted) => {
  vi.useFakeTimers()
  let grant = () => {}
  const unlock = system(
    () =>
      new Promise((resolve) => {
        grant = resolve
      }),
  )
  const applied = _rotApply(true)
  await vi.advanceTimersByTimeAsync(700)
  await applied
  expect(_isRot90()).toBe(true)
  if (!wanted) await _rotApply(false)
  grant()
  await vi.advanceTimersByTimeAsync(0)
  expect([_isRot90(), _rotReal, unlock.mock.calls.length]).toEqual([false, wanted, wanted ? 0 : 1])
})

test('the choice comes back at the next start, and can be taken back where the body is not turned', async () => {
  system(() => Promise.reject())
  startRotation()
  document.getElementById('rotBtn')?.click()
  await expect.poll(_isRot90).toBe(true)
  document.documentElement.classList.remove('rot90')
  startRotation()
  await expect.poll(_isRot90).toBe(true)
  document.documentElement.classList.remove('rot90') // the phone was laid on its side
  document.getElementById('rotBtn')?.click()
  expect(localStorage.getItem('zv_rot90')).toBe('0')
})
