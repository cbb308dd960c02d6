import { afterEach, expect, test, vi } from 'vitest'
import type { HeartbeatBody } from '../../../protocol/client'
import { _panelBeat, _panelReportError } from './heartbeat'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a beat that a stuck server never answers gives its connection back; its errors go again until a server has them', async () => {
  vi.useFakeTimers()
  const errors: string[][] = []
  vi.spyOn(window, 'fetch').mockImplementation((_url, options) => {
    const body: HeartbeatBody = JSON.parse(String(options?.body))
    errors.push(body.errors.map(({ msg }) => msg))
    const loginPage = errors.length === 2
    if (errors.length > 1) return Promise.resolve(loginPage ? new Response('<html>') : Response.json({}))
    return new Promise((_, reject) => {
      options?.signal?.addEventListener('abort', () => reject(new DOMException('', 'AbortError')))
    })
  })
  _panelReportError('broken', 'app.js:1')
  const stuck = _panelBeat()
  vi.advanceTimersByTime(20_000)
  await stuck
  for (let i = 0; i < 3; i++) await _panelBeat()
  expect(errors).toEqual([['broken'], ['broken'], ['broken'], []])
})
