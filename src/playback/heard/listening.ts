import { playerAudio } from '../../audio/element'
import { databaseLost } from '../../core/db/db'
import { keep } from '../../core/db/kept'
import { pageHidden, pageLeft, pageShown } from '../../core/page_life'
import { onStoredElsewhere, storedJson } from '../../core/store'
import { isRecord, two } from '../../core/text'

// How many seconds of music were heard on each day. Time is the clock's, taken between the progress events of the
// player: whatever sends none (a stall, a page asleep) counts for nothing.

const KEY = 'zv_listen_v1'
const MOST_DAYS = 400
const SAVE_MS = 15_000
/** A longer gap between two progress events is no listening. */
const GAP_S = 2
/** A day counts for the streak from here on. */
const STREAK_S = 60

/** Whole seconds by local date. */
let _zvListenDays: Record<string, number> = {}
/** What is not a whole second yet, and the day it belongs to. */
let rest = { day: '', sec: 0 }
/** Time of the last progress event, 0 for none. */
let last = 0
let changed = false
let savedAt = Number.NEGATIVE_INFINITY

/** The local date, "2026-03-09". */
export function _zvDayKey(ms = Date.now()) {
  const d = new Date(ms)
  return `${d.getFullYear()}-${two(d.getMonth() + 1)}-${two(d.getDate())}`
}
/** Local midnight, that many days ago. */
export function daysAgo(days: number) {
  const d = new Date()
  return new Date(d.getFullYear(), d.getMonth(), d.getDate() - days)
}
/** Drops the oldest days beyond `most`. */
export function trimDays(days: Record<string, unknown>, most: number) {
  const keys = Object.keys(days)
  if (keys.length <= most) return
  for (const key of keys.sort().slice(0, keys.length - most)) delete days[key]
}

const secondsOf = (day: string) => Number(_zvListenDays[day]) || 0
export const _zvListenToday = () => secondsOf(_zvDayKey())

function _zvListenAdd(sec: number): number {
  const day = _zvDayKey()
  if (!(sec > 0)) return secondsOf(day)
  if (rest.day !== day) rest = { day, sec: 0 }
  rest.sec += sec
  const whole = Math.floor(rest.sec)
  if (whole) {
    rest.sec -= whole
    _zvListenDays[day] = secondsOf(day) + whole
    changed = true
    if (performance.now() - savedAt > SAVE_MS) {
      savedAt = performance.now()
      _zvListenSave()
    }
  }
  return secondsOf(day)
}

function _zvListenSave() {
  if (!changed) return
  changed = false
  trimDays(_zvListenDays, MOST_DAYS)
  keep(KEY, { v: 1, days: _zvListenDays })
}

/** Seconds heard today and on the days before it, that many days in all; 0 for all days. */
export function _zvListenRange(days = 0): number {
  const keys = days
    ? Array.from({ length: days }, (_, i) => _zvDayKey(+daysAgo(i)))
    : Object.keys(_zvListenDays)
  return keys.reduce((sum, key) => sum + secondsOf(key), 0)
}

/** Days in a row with music. Today may still be without. */
export function _zvListenStreak(): number {
  let streak = 0
  for (let i = 0; i < MOST_DAYS; i++) {
    if (secondsOf(_zvDayKey(+daysAgo(i))) >= STREAK_S) streak++
    else if (i) break
  }
  return streak
}

/** A length of time in words: "1 小时 30 分". */
export function _zvDur(sec: number): string {
  const s = Math.max(0, Math.round(sec))
  if (!s) return '0 分钟'
  if (s < 60) return `${s} 秒`
  const minutes = Math.round(s / 60)
  if (minutes < 60) return `${minutes} 分钟`
  const rest = minutes % 60
  return `${Math.floor(minutes / 60)} 小时${rest ? ` ${rest} 分` : ''}`
}

function _zvListenTick({ target }: Event) {
  const el = target as HTMLMediaElement
  if (el.paused || el.ended) {
    last = 0
    return
  }
  // The song that a mix fades in runs on an element of its own: the time would count twice.
  if (el !== playerAudio || !(el.currentTime > 0)) return
  const now = Date.now()
  const sec = (now - last) / 1000
  if (last && sec > 0 && sec <= GAP_S) _zvListenAdd(sec)
  last = now
}

const __zvListen = {
  add: _zvListenAdd,
  today: _zvListenToday,
  range: _zvListenRange,
  year: (year: number | string) =>
    Object.keys(_zvListenDays)
      .filter((day) => day.startsWith(`${year}-`))
      .reduce((sum, day) => sum + secondsOf(day), 0),
  streak: _zvListenStreak,
  dur: _zvDur,
  state: () => ({ days: { ..._zvListenDays }, frac: rest.sec }),
  setDays(days: unknown) {
    _zvListenDays = isRecord(days) ? ({ ...days } as Record<string, number>) : {}
    changed = true
    _zvListenSave()
  },
  clear() {
    rest.sec = 0
    __zvListen.setDays({})
  },
  flush: _zvListenSave,
}

declare global {
  interface Window {
    __zvListen: typeof __zvListen
  }
}

export function startListening() {
  const load = () => {
    const { days } = storedJson<{ days?: unknown }>(KEY, {}, isRecord)
    _zvListenDays = isRecord(days) ? (days as Record<string, number>) : {}
  }
  load()
  databaseLost.on(() => {
    changed = true
    _zvListenSave()
  })
  onStoredElsewhere([KEY], () => changed || load())

  const reset = () => {
    last = 0
  }
  const stop = () => {
    reset()
    _zvListenSave()
  }
  const on = (type: string, run: (e: Event) => void) => document.addEventListener(type, run, true)
  on('timeupdate', _zvListenTick)
  on('pause', stop)
  on('ended', stop)
  on('seeking', reset)
  pageHidden.on(_zvListenSave)
  pageLeft.on(_zvListenSave)
  pageShown.on(reset)
  window.__zvListen = __zvListen
}
