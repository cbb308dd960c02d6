import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { tone } from '../../../test/tone'
import { playerAudio, startElement } from '../../audio/element'
import { startStatus } from '../../core/status/status'
import { _zvDailyHash } from '../../core/text'
import { playRow } from '../../playlist/row_tap'
import { songStarted } from '../../songs/events'
import { _plToggleLike } from '../../songs/favourites'
import { _plKey } from '../../songs/key'
import { _plItems, currentKey, type PlaylistItem, playMode, setItems, setPlayMode } from '../../songs/list'
import { _zvPlayCounts } from '../heard/statistics'
import { _plPlay } from '../play'
import { _plCaptureSrc, _plNext, _plNextPeekKey, _plSrcKeys } from '../transport'
import { _zvDailyMix, _zvDailyPlay } from './daily_mix'
import { _zvFmBatch, _zvFmStart, fmActive, fmHook, fmPlayed, startFm } from './personal_fm'

const file = tone('x', 30)
const song = (i: number, artist = ''): PlaylistItem => ({
  name: `song ${i}`,
  artist,
  file,
  size: file.size,
  url: URL.createObjectURL(file),
})
const songs = (n: number, artist?: (i: number) => string) =>
  Array.from({ length: n }, (_, i) => song(i, artist?.(i)))
const sounds = () => expect.poll(() => !playerAudio.paused && playerAudio.currentTime > 0).toBe(true)

beforeAll(startFm)
beforeEach(() => {
  startStatus()
  startElement()
  fmHook.clearSkips()
  setPlayMode('loop')
})
afterEach(() => {
  vi.useRealTimers()
  for (const key of Object.keys(_zvPlayCounts)) delete _zvPlayCounts[key]
  playerAudio.removeAttribute('src')
  playerAudio.load()
})

test('the daily mix puts what is played and liked first, and stays the same until midnight', () => {
  expect(_zvDailyHash('a')).toBe(0xe40c292c)
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 4, 5, 12) })
  setItems(songs(80), 0)
  const [, liked, played] = _plItems as [PlaylistItem, PlaylistItem, PlaylistItem]
  _plToggleLike(liked)
  _zvPlayCounts[_plKey(played)] = { n: 1000, ts: Date.now() }
  const keys = () => _zvDailyMix().map(({ key }) => key)
  const today = keys()
  expect(today).toHaveLength(30)
  expect(new Set(today.slice(0, 2))).toEqual(new Set([_plKey(liked), _plKey(played)]))
  vi.setSystemTime(new Date(2026, 4, 5, 23, 59))
  expect(keys()).toEqual(today)
  vi.setSystemTime(new Date(2026, 4, 6, 0, 1))
  expect(keys()).not.toEqual(today)
  _plToggleLike(liked)
})

test('both sequences keep their order while songs come at random', () => {
  setItems(songs(50), 0)
  setPlayMode('shuffle')
  for (const start of [_zvDailyPlay, _zvFmStart]) {
    start()
    const seen = [currentKey()]
    for (let i = 0; i < 6; i++) {
      expect(_plNextPeekKey()).toBe(_plSrcKeys?.[i + 1])
      _plNext(true)
      seen.push(currentKey())
    }
    expect(seen).toEqual(_plSrcKeys?.slice(0, 7))
  }
})

test('no artist comes three times in a row while there is another one', () => {
  setItems(
    songs(30, (i) => (i < 10 ? 'One' : `other ${i}`)),
    0,
  )
  for (const item of _plItems.slice(0, 10)) _zvPlayCounts[_plKey(item)] = { n: 1e6, ts: 1 }
  const artists = _zvFmBatch(20).map(({ it }) => it.artist)
  expect(artists.filter((artist) => artist === 'One')).toHaveLength(10)
  expect(artists.join()).not.toContain('One,One,One')
  setItems(
    songs(5, () => 'One'),
    0,
  )
  expect(_zvFmBatch(20)).toHaveLength(5)
})

/** The old song has faded out. */
const started = () =>
  new Promise<void>((done) => {
    const stop = songStarted.on(() => {
      stop()
      done()
    })
  })

test('songs follow without end; what the user leaves soon is remembered, what fails or ends is not', async () => {
  setItems(songs(60), 0)
  setPlayMode('one')
  expect([_zvFmStart(), playMode()]).toEqual([40, 'loop'])
  const [first, , third] = fmHook.state().keys as [string, string, string]
  await sounds()
  _plNext(true)
  await started()
  expect([fmPlayed, Object.keys(fmHook.skips())]).toEqual([1, [first]])
  await sounds()
  _plNext() // by itself
  await started()
  expect([fmPlayed, currentKey(), Object.keys(fmHook.skips())]).toEqual([2, third, [first]])
  _plNext(true) // it never sounded
  expect(Object.keys(fmHook.skips())).toEqual([first])
  while (fmPlayed < 34) _plNext(true)
  expect(fmHook.state().keys).toHaveLength(40)
  _plNext(true)
  expect(fmHook.state().keys).toHaveLength(60)
  while (fmPlayed < 55) _plNext(true)
  const { cur, keys } = fmHook.state()
  expect([keys[0], keys.length, new Set(keys).size]).toEqual([cur, 21, 21])
})

test('a song that breaks off is not unwanted, although the one that stands in for it is soon left', async () => {
  setItems(songs(60), 0)
  _zvFmStart()
  await sounds()
  const { keys } = fmHook.state()
  const play = (item?: PlaylistItem, auto = false) => {
    _plPlay(_plItems.indexOf(item as PlaylistItem), { auto })
    return started()
  }
  await play(
    _plItems.find((item) => !keys.includes(_plKey(item))),
    true,
  )
  await sounds()
  await play(_plItems.find((item) => _plKey(item) === keys[1]))
  expect([fmActive(), fmHook.state().cur, fmHook.skips()]).toEqual([true, keys[1], {}])
})

test.each<[string, () => void]>([
  ['a list', _plCaptureSrc],
  ['the daily mix', _zvDailyPlay],
  ['a tap on a song', () => playRow({ it: _plItems[3] as PlaylistItem, idx: 3 })],
])('%s ends it', async (_, leave) => {
  setItems(songs(60), 0)
  _zvFmStart()
  expect(fmActive()).toBe(true)
  leave()
  await expect.poll(fmActive).toBe(false)
})
