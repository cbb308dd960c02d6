import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { playerAudio, startElement } from '../audio/element'
import { features, setSource } from '../audio/features'
import { setSpectrumOn } from '../audio/spectrum_mode'
import { hooks } from '../core/hooks'
import { _setSetStrip, band, resize, stars, startLayout, strip } from '../core/layout/layout'
import { pageShown } from '../core/page_life'
import { calm, resting } from '../core/rest'
import { setStatus, startStatus } from '../core/status/status'
import { _plLocks, type LockRecord } from '../lyrics/locks'
import { type LockSegment, setLyrics, shiftLyrics } from '../lyrics/lyric_state'
import { startNowPlaying } from '../shell/chrome/now_playing'
import { _SKIN_DEFAULT, _skinCfg, _skinSave } from '../skins/skin_config'
import { playStateChanged } from '../songs/events'
import { _plKey } from '../songs/key'
import { setItems } from '../songs/list'
import { _SPEC_DEFAULT, setSpec } from '../spectrum/config'
import { _camBeatUpdate, _camZ } from './beat_camera'
import { _pfN, ctx, DPR, drawOn, H, t, W } from './frame'
import { loop, startLoop } from './loop'
import { followLyricTitle } from './now_playing'
import { hueBase, hueSpan } from './palette'
import { BG_STARS, drawWarpSky, initStars, STARS, startStars } from './stars'
import { bandRender } from './strip'

const locks = _plLocks as Map<string, LockRecord>

let clock = 1000
beforeEach(() => {
  vi.stubGlobal('requestAnimationFrame', () => 0)
  vi.spyOn(performance, 'now').mockImplementation(() => clock)
  setSpec(_SPEC_DEFAULT)
  Object.assign(_skinCfg, _SKIN_DEFAULT)
  startElement()
  startStatus()
  startLayout()
  startStars()
  startLoop()
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  setSpectrumOn(false)
})

/** Offers that many frames, with nothing in them, at a display's rate; tells which of them were drawn. */
function offer(count: number, hz: number) {
  Object.assign(_skinCfg, { stars: false, meteor: false })
  setSpec({ shape: 'custom' })
  const drawn: boolean[] = []
  for (let i = 0; i < count; i++) {
    // Displays are even, the callbacks are not.
    clock += 1000 / hz + (i % 2 ? 1.5 : -1.5)
    const before = _pfN
    loop()
    drawn.push(_pfN !== before)
  }
  return drawn
}

test.each([
  [60, 120, 2],
  [60, 240, 4],
  [30, 60, 2],
  [45, 60, 1],
  [60, 60, 1],
])('%i frames a second at %i Hz: an even cadence', (frameRate, hz, every) => {
  setSpectrumOn(true)
  setSpec({ frameRate: frameRate })
  offer(200, hz)
  const drawn = offer(60, hz)
  const first = drawn.indexOf(true)
  expect(drawn).toEqual(drawn.map((_, i) => (i - first) % every === 0))
})

test('after a pause nothing jumps', () => {
  offer(3, 60)
  const before = t
  clock += 2000
  loop()
  expect(t - before).toBeCloseTo(0.05)
})

test('a painter that fails leaves the surface as it was', () => {
  const other = document.createElement('canvas').getContext('2d') as CanvasRenderingContext2D
  expect(() =>
    drawOn(other, () => {
      expect(ctx).toBe(other)
      throw new Error('no')
    }),
  ).toThrow()
  expect(ctx).toBe(stars.ctx)
})

test('an unknown palette is the rainbow', () => {
  Object.assign(features, { level: 0, purity: 0 })
  setSpec({ palette: 'constructor' })
  expect(hueSpan()).toBe(360)
  expect(hueBase()).toBeCloseTo((220 + t * 8) % 360)
  setSpec({ palette: 'gold' })
  expect([hueBase(), hueSpan()]).toEqual([320, 60])
})

test('the sky begins the same each time, and keeps its stars while they fly', () => {
  const sky = () => JSON.stringify([STARS, BG_STARS])
  initStars()
  const first = sky()
  // Ten seconds: more than any star needs.
  for (let i = 0; i < 600; i++) drawWarpSky(1 / 60)
  expect(sky()).not.toBe(first)
  expect(STARS.every(({ z }) => z > 0.12 && z <= 1)).toBe(true)
  initStars()
  expect(sky()).toBe(first)
})

test('stars that stand still are dots', () => {
  _skinSave({ meteorSpeed: 0 })
  ctx.clearRect(0, 0, ctx.canvas.width, ctx.canvas.height)
  drawWarpSky(1 / 60)
  const { data } = ctx.getImageData(0, 0, ctx.canvas.width, ctx.canvas.height)
  expect(data.filter((value, i) => i % 4 === 3 && value > 0).length).toBeGreaterThan(200)
})

test('the camera jumps closer at a beat, and rests when switched off', () => {
  _skinSave({ camBeat: true })
  Object.assign(features, { bass: 0, mid: 0, gate: 0 })
  for (let i = 0; i < 300; i++) _camBeatUpdate(1 / 60)
  expect(_camZ).toBeCloseTo(1.0264, 3)
  Object.assign(features, { bass: 1, mid: 0.5, gate: 1 })
  for (let i = 0; i < 20; i++) _camBeatUpdate(1 / 60)
  expect(_camZ).toBeGreaterThan(1.05)
  expect(_camZ).toBeLessThanOrEqual(1.06)
  _skinSave({ camBeat: false })
  _camBeatUpdate(1 / 60)
  expect(_camZ).toBe(1)
})

test('the pill names the lyric that plays, and none between locked parts', async () => {
  const song = { name: '海阔天空.mp3', size: 3 }
  startNowPlaying()
  const pill = document.getElementById('nowPlaying') as HTMLElement
  const lockedFrom = (start: number) => {
    locks.set(_plKey(song), { segments: [{ start, end: start + 60 } as LockSegment] })
    followLyricTitle()
  }
  setSource('player')
  setItems([song], 0)
  setLyrics({ title: '海阔天空', lines: [{ time: 0, text: '远处的灯亮了' }] })
  lockedFrom(0)
  expect(pill.classList).toContain('show')
  expect(pill.textContent?.trim()).toBe('海阔天空')
  lockedFrom(10)
  expect(pill.classList).not.toContain('show')
  locks.clear()
  followLyricTitle()
  expect(pill.classList).toContain('show')
  setLyrics({ title: '', lines: [] })
})

test('the strip draws the picture in its own shape, and what fails there leaves the picture as it was', () => {
  const before = [ctx, W, H, DPR]
  let seen: unknown[] = []
  vi.spyOn(CanvasRenderingContext2D.prototype, 'beginPath').mockImplementation(() => {
    seen = [ctx, W, H]
    throw new Error('fails')
  })
  Object.assign(_skinCfg, { stars: false, meteor: false })
  setSpectrumOn(true)
  setSpec({ shape: 'ring' })
  _setSetStrip(true, true)
  bandRender()
  expect(seen).toEqual([strip?.ctx, band.w, band.h])
  expect([ctx, W, H, DPR]).toEqual(before)
  // Opaque: the sheet beneath must not shine through.
  expect(strip?.ctx.getImageData(5, 5, 1, 1).data[3]).toBe(255)
  _setSetStrip(false, true)
})

/** Two minutes in which nothing happens. */
function leaveAlone(ms = 130_000) {
  for (let i = 0; i < 5; i++) {
    clock += ms / 5
    loop()
  }
}

test('a page that plays nothing comes to rest, and whatever may be seen wakes it', () => {
  setSource('player')
  setSpectrumOn(true)
  leaveAlone(8000)
  expect(calm).toBe(false)
  leaveAlone(8000)
  expect([calm, resting]).toEqual([true, false])
  const happenings: [string, () => void][] = [
    ['a touch', () => dispatchEvent(new Event('pointerdown'))],
    ['a key', () => dispatchEvent(new Event('keydown'))],
    ['a message', () => setStatus('x')],
    ['a lyric', () => setLyrics({ lines: [] })],
    ['a lyric that moves', () => shiftLyrics(1)],
    ['the look', () => _skinSave({ meteorSpeed: 0.5 })],
    ['the wave', () => setSpec({ shape: 'ring' })],
    ['a size', resize],
    ['the player', () => playStateChanged(true)],
    ['the page comes back', () => pageShown()],
  ]
  for (const [name, happen] of happenings) {
    leaveAlone()
    expect(resting, name).toBe(true)
    const before = t
    clock += 3_600_000
    happen()
    expect([calm, resting], name).toEqual([false, false])
    clock += 16
    loop()
    expect(t, name).toBeGreaterThan(before)
    expect(t - before, name).toBeLessThan(0.05)
  }
})

test('what sounds, and what a broadcast copies, never rests', () => {
  setSource('player')
  hooks.liveCapture = () => true
  leaveAlone()
  hooks.liveCapture = undefined
  expect(calm).toBe(false)
  vi.spyOn(playerAudio, 'paused', 'get').mockReturnValue(false)
  leaveAlone()
  expect(calm).toBe(false)
})
