import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RunLogReport } from '../../../protocol/client'
import { fault } from '../events'
import { pageHidden } from '../page_life'
import { _runLog, _runLogTail, startRunLog } from './runlog'

let sent: Blob[]
let room = 64 * 1024
const reports = () =>
  Promise.all(sent.map(async (body): Promise<RunLogReport> => JSON.parse(await body.text())))

beforeEach(() => {
  sent = []
  vi.useFakeTimers()
  vi.spyOn(navigator, 'sendBeacon').mockImplementation((_url, body) => {
    const fits = (body as Blob).size <= room
    if (fits) sent.push(body as Blob)
    return fits
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  room = 64 * 1024
})

test('the log of a run that died is sent by the next one, and a fault is found in it', async () => {
  localStorage.setItem('zv_runlog', JSON.stringify([{ t: 1, up: 2, k: 'jank', d: 'lag=4000ms' }]))
  vi.spyOn(console, 'error').mockReturnValue()
  startRunLog()
  fault('startPlayer', new Error('no sound'))
  expect(_runLogTail(1)[0]).toMatchObject({ k: 'error', d: 'startPlayer: no sound' })
  vi.advanceTimersByTime(1600)
  const [report] = await reports()
  expect(report).toMatchObject({ tag: 'reopen', prevSession: true, prevLog: [{ k: 'jank' }] })
  expect(_runLogTail(1)[0]?.d).toBe('prev session log=1 jank=true')
})

test('what a full beacon refuses goes out as its newest half', async () => {
  for (let i = 0; i < 300; i++) _runLog('a kind that is far too long', `${i} ${'歌'.repeat(200)}`)
  expect(_runLogTail(999).length).toBeLessThanOrEqual(260)
  pageHidden()
  const [report] = await reports()
  expect(report?.tag).toBe('hidden')
  expect(report?.prevLog).toHaveLength(80)
  expect(report?.prevLog.at(-2)).toMatchObject({
    k: 'a kind that is far t',
    d: expect.stringMatching(/^299 歌{176}$/),
  })
  // The tail is stored too, for the case that the page never comes back.
  expect(JSON.parse(localStorage.getItem('zv_runlog') ?? '')).toHaveLength(160)
})
