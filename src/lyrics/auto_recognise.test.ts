import { beforeEach, expect, test, vi } from 'vitest'
import { tone } from '../../test/tone'
import { playerAudio, startElement } from '../audio/element'
import { setSource } from '../audio/features'
import { _accSetToken } from '../core/server/account'
import { startApiBase } from '../core/server/api_base'
import { startStatus } from '../core/status/status'
import { _plPlay } from '../playback/play'
import { songStarted } from '../songs/events'
import { setItems } from '../songs/list'
import {
  _onAutoLockClick,
  autoOn,
  autoText,
  cloudAuto,
  endAutoPause,
  startAutoRecognise,
} from './auto_recognise'
import { setLyrics } from './lyric_state'

const file = tone('a', 60)
const item = { name: 'a', file, url: URL.createObjectURL(file) }
const lrc = '[00:01]a\n[00:30]b'
const found = { ok: true, type: 'choice', candidates: [{ cid: '1', title: 'a', lrc }], recommended_cid: 1 }
const status = () => document.getElementById('status')?.textContent

let sent = 0
let reply: object = { ok: true, type: 'failed', msg: 'x' }
let later = 0

beforeEach(async () => {
  startApiBase()
  startStatus()
  startElement()
  startAutoRecognise()
  _accSetToken('t')
  setLyrics({ lines: [] })
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url) => {
    if (String(url).includes('recognize')) sent++
    return new Response(JSON.stringify(reply))
  })
  // The page's clock runs ahead as the test wants it to.
  const now = performance.now.bind(performance)
  vi.spyOn(performance, 'now').mockImplementation(() => now() + later)
  setItems([item], 0)
  _plPlay(0, { at: 5 })
  setSource('player')
  await expect.poll(() => playerAudio.currentTime).toBeGreaterThan(5)
  return () => {
    playerAudio.pause()
    vi.restoreAllMocks()
  }
})
const attempt = async () => {
  const before = sent
  later += 61_000
  await expect.poll(() => sent).toBe(before + 1)
  await expect.poll(() => cloudAuto.pending).toBe(false)
}

test('songs get their lyric by themselves once that is switched on; three without one pause it', async () => {
  songStarted(item)
  expect([autoOn(), autoText(), cloudAuto.nextAtWall > 0]).toEqual([false, '已暂停', true])
  // Before the player is heard, too.
  setSource('system')
  _onAutoLockClick()
  setSource('player')
  expect(autoText()).toBe('5s')
  // Music without words is asked again and again.
  for (let i = 0; i < 4; i++) await attempt()
  expect([autoOn(), cloudAuto.failCount]).toEqual([true, 1])
  for (const name of ['b', 'c']) {
    setItems([{ ...item, name }], 0)
    await attempt()
  }
  expect([autoOn(), status()]).toEqual([false, '🎧 连续 3 次没识别到，已暂停自动识别歌词；点识别按钮可恢复'])
  endAutoPause()
  expect(autoOn()).toBe(true)

  // A lyric plans the next attempt after its last line.
  reply = found
  await attempt()
  expect(Number.parseFloat(autoText())).toBeGreaterThan(60)
  expect(cloudAuto.failCount).toBe(0)
})
