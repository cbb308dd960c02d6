import { expect, test, vi } from 'vitest'
import { store, stored } from '../core/store'

test('the desktop’s lyric window shows what is sung and follows its switch', async () => {
  vi.resetModules()
  const calls: string[] = []
  const sent: object[] = []
  let closed = (_: { visible: boolean }) => {}
  Object.assign(window, {
    ZV_PC: true,
    zvPC: {
      lyric: {
        show: () => calls.push('show'),
        hide: () => calls.push('hide'),
        update: (snapshot: object) => sent.push(snapshot),
        onState: (tell: typeof closed) => {
          closed = tell
        },
      },
    },
  })
  store('zv_desk_lyric', '1')
  const { startDeskLyric } = await import('./desk_lyric')
  const { setLyrics } = await import('./lyric_state')
  const { setLyricSec } = await import('./clock')
  const element = await import('../audio/element')
  element.startElement()
  startDeskLyric()
  expect(calls).toEqual(['show'])
  const lines = [10, 20].flatMap((time) => [`at ${time}`, 'translated'].map((text) => ({ time, text })))
  setLyrics({ lines, title: 'a', artist: 'b' })
  const shown = window.__zvDeskLyric?.snapshot
  setLyricSec(5)
  expect(shown?.()).toMatchObject({ cur: '', next: 'at 10', title: 'a', artist: 'b', playing: false, dur: 0 })
  setLyricSec(12)
  await expect.poll(() => sent.at(-1)).toMatchObject({ cur: 'at 10', next: 'at 20' })
  setLyrics({ hidden: true })
  expect(shown?.()).toMatchObject({ cur: '', next: '', title: 'a' })

  closed({ visible: false })
  expect([window.__zvDeskLyric?.get(), stored('zv_desk_lyric'), calls]).toEqual([false, '0', ['show']])
  window.__zvDeskLyric?.set(true)
  expect([stored('zv_desk_lyric'), calls.at(-1)]).toEqual(['1', 'show'])
  window.__zvDeskLyric?.set(false)
})
