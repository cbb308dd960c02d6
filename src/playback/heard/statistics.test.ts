import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startElement } from '../../audio/element'
import { _plItems, setItems } from '../../songs/list'
import { _zvDur, _zvListenStreak, startListening } from './listening'
import {
  _zvCountOf,
  _zvCountTick,
  _zvStatName,
  _zvStatsRange,
  _zvStatsText,
  startStatistics,
} from './statistics'

const DAY = 86_400_000

beforeEach(() => {
  localStorage.clear()
  vi.useFakeTimers({ now: new Date(2026, 2, 4, 12), toFake: ['Date', 'setInterval', 'setTimeout'] })
  startElement()
  startListening()
  startStatistics()
  setItems([
    { name: 'A', size: 1 },
    { name: 'B', size: 2 },
  ])
})
afterEach(() => {
  vi.useRealTimers()
})

const play = (idx: number) => {
  setItems(_plItems, idx)
  _zvCountTick()
}

test('a song counts once until another one plays', () => {
  for (const idx of [0, 0, 1, 0]) play(idx)
  expect([_zvCountOf('A|1'), _zvCountOf('B|2')]).toEqual([2, 1])
})

test('the report sums the days of the week and of the month', () => {
  play(0)
  vi.setSystemTime(Date.now() - DAY * 5) // 27 February: this week, not this month
  play(1)
  vi.setSystemTime(Date.now() + DAY * 5)
  expect(_zvStatsRange(7)).toEqual({ 'A|1': 1, 'B|2': 1 })
  expect(_zvStatsRange(30)).toEqual({ 'A|1': 1 })
  expect(_zvStatsText()).toBe(
    '📅 近 7 天（含今天 3月4日）\n本周 · 共 2 次\n  1. A · 1 次\n  2. B · 1 次\n\n' +
      '📆 本月\n本月 · 共 1 次\n  1. A · 1 次\n\n🎧 全部\n全部 · 共 2 次\n  1. A · 1 次\n  2. B · 1 次\n',
  )
})

test('the song played longest ago leaves first', () => {
  const old = Object.fromEntries(Array.from({ length: 800 }, (_, i) => [`S|${i}`, { n: 1, ts: 5000 - i }]))
  localStorage.zv_playcount_v1 = JSON.stringify(old)
  startStatistics()
  play(1)
  play(0)
  expect([_zvCountOf('S|799'), _zvCountOf('S|798'), _zvCountOf('S|797')]).toEqual([0, 0, 1])
})

test('time is heard between progress events, not over gaps', () => {
  const el = document.getElementById('playerAudio') as HTMLAudioElement
  Object.defineProperties(el, { paused: { value: false }, currentTime: { value: 5 } })
  const tick = (ms: number) => {
    vi.setSystemTime(Date.now() + ms)
    el.dispatchEvent(new Event('timeupdate'))
  }
  for (const ms of [0, 600, 600, 2500, 900]) tick(ms)
  expect(window.__zvListen.today()).toBe(2)
  el.dispatchEvent(new Event('pause'))
  expect(JSON.parse(localStorage.zv_listen_v1)).toEqual({ v: 1, days: { '2026-03-04': 2 } })
})

test.each([
  [[70, 90, 0, 600], 2],
  [[30, 90, 90, 90], 3],
  [[300, 0, 90], 1],
  [[30, 30], 0],
])('a streak over the days %j is %i', (days, streak) => {
  const { setDays } = window.__zvListen
  setDays(Object.fromEntries(days.map((sec, i) => [`2026-03-0${4 - i}`, sec])))
  expect(_zvListenStreak()).toBe(streak)
})

test('lengths of time in words', () => {
  const cases = {
    0: '0 分钟',
    59: '59 秒',
    89: '1 分钟',
    90: '2 分钟',
    3570: '1 小时',
    5400: '1 小时 30 分',
    79199: '22 小时',
  }
  for (const [sec, words] of Object.entries(cases)) expect(_zvDur(Number(sec))).toBe(words)
})

test('a deleted song keeps its name, bars included', () => {
  expect(['A|B|9', 'A|9'].map(_zvStatName)).toEqual(['A|B', 'A'])
})
