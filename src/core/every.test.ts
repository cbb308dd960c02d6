import { afterEach, expect, test, vi } from 'vitest'
import { every, seen } from './every'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a timer runs only while it is of use, and is back at once when it is again', () => {
  vi.useFakeTimers()
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(false)
  const show = (on: boolean) => {
    hidden.mockReturnValue(!on)
    document.dispatchEvent(new Event('visibilitychange'))
  }
  const firsts: boolean[] = []
  let open = true
  const look = every(
    1000,
    (first) => firsts.push(first),
    () => open && seen(),
  )
  vi.advanceTimersByTime(2000)
  expect(firsts).toEqual([false, false])
  show(false)
  vi.advanceTimersByTime(60_000)
  expect([firsts.length, vi.getTimerCount()]).toEqual([3, 0])
  show(true)
  expect(firsts[3]).toBe(true)
  open = false
  vi.advanceTimersByTime(5000)
  expect(firsts).toHaveLength(5)
  open = true
  look()
  expect(firsts).toHaveLength(6)
  open = false
  vi.advanceTimersByTime(1000)
})
