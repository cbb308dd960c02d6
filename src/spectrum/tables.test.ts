import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { playerAudio, startElement } from '../audio/element'
import { FFT_BINS, features, setSource } from '../audio/features'
import { setSpecSrc, setSpectrumOn } from '../audio/spectrum_mode'
import { _idb, idbGet, idbPut, openDatabase } from '../core/db/db'
import { setLeftAt } from '../playback/going_on/interrupted'
import { setItems } from '../songs/list'
import { pullFrame } from './frame_source'
import { _specLoad } from './remote_tables'
import { _specCur, _specDeleteAll, _specFrameAt, type SpectrumRecord, setSpecCur } from './tables'

const FPS = 2
const N = 150 // chunks of 60 frames: 60, 60, 30
const song = { name: '歌', size: 9, oid: '歌.mp3', online: true }
const KEY = '歌|9'

/** Every band of frame i is i. */
const file = Uint8Array.from({ length: N * FFT_BINS }, (_, i) => Math.floor(i / FFT_BINS))
let asked: string[]
let meta: () => Response

beforeEach(async () => {
  await openDatabase()
  await _idb?.clear('spec')
  startElement()
  setItems([song], 0)
  setSpecSrc('decode', false)
  setSpecCur(null)
  asked = []
  meta = () => Response.json({ ok: true, n: N, fps: FPS })
  vi.spyOn(window, 'fetch').mockImplementation(async (url, options) => {
    if (!String(url).includes('/api/online/spectrum?')) return Response.error() // where the libraries are
    if (String(url).includes('meta=1')) return meta()
    const range = new Headers(options?.headers).get('Range') ?? ''
    const [from = 0, to = 0] = range.replace('bytes=', '').split('-').map(Number)
    asked.push(range)
    return new Response(file.slice(from - 8, to - 7), { status: 206 })
  })
})

afterEach(() => {
  vi.restoreAllMocks()
})

const first = (sec: number) => Math.round((_specFrameAt(sec)[0] as number) * 255 * 100) / 100
const keys = async () => (await _idb?.getAllKeys('spec')) ?? []

test('a table arrives in chunks, is drawn between its frames, and lies whole in the store', async () => {
  await _specLoad(song)
  expect(asked).toEqual(['bytes=8-3847', 'bytes=3848-7687', 'bytes=7688-9607'])
  expect([-0.1, 0, 10.25, 74.5, 1000].map(first)).toEqual([0, 0, 20.5, 149, 149])
  // The picture gets the frame of the second that sounds.
  setSource('player')
  setSpectrumOn(true)
  vi.spyOn(playerAudio, 'paused', 'get').mockReturnValue(false)
  setLeftAt(song, 20)
  pullFrame()
  expect((features.sysFrame?.[0] as number) * 255).toBeCloseTo(40)
  await expect.poll(() => keys()).toEqual([KEY])

  setSpecCur(null)
  await _specLoad(song)
  expect(asked).toHaveLength(3)
  expect(first(20)).toBe(40)
})

test('an interrupted table goes on where it stood; a damaged chunk is loaded again', async () => {
  const record = { p: true, srv: true, v: 6, fps: FPS, n: N, chunks: Uint8Array.of(1, 1, 0).buffer }
  await idbPut('spec', KEY, record)
  const chunk = { v: 6, fps: FPS, start: 0, n: 60, frames: file.slice(0, 60 * FFT_BINS).buffer }
  await idbPut('spec', `seg:${KEY}:0`, chunk)
  await idbPut('spec', `seg:${KEY}:1`, { ...chunk, start: 61 })
  await _specLoad(song)
  expect(asked).toEqual(['bytes=3848-7687', 'bytes=7688-9607'])
  expect(first(5)).toBe(10)
})

test('a disk that has no room for the whole table keeps its chunks', async () => {
  const put = IDBObjectStore.prototype.put
  const refused = new Promise((resolve) => {
    vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (
      this: IDBObjectStore,
      value: SpectrumRecord,
      key,
    ) {
      const whole = key === KEY && !value.p
      if (whole) {
        this.transaction.addEventListener('abort', resolve)
        queueMicrotask(() => this.transaction.abort())
      }
      return put.call(this, value, key)
    })
  })
  await _specLoad(song)
  await refused
  expect(await keys()).toHaveLength(4)
  expect(await idbGet('spec', KEY)).toMatchObject({ p: true })
})

test('while parts are missing the nearest frame is drawn', () => {
  const valid = new Uint8Array(N).fill(1, 60, 120)
  setSpecCur({ key: KEY, fps: FPS, n: N, frames: file, valid, srv: true })
  expect([10, 30, 45.25, 59.5, 70].map(first)).toEqual([60, 60, 90.5, 119, 119])
  valid.fill(0)
  expect(first(40)).toBe(0)
})

test('a song that is left before its table arrives gets none; a server without one leaves no trace', async () => {
  meta = () => {
    setItems([{ name: '别的' }], 0)
    return Response.json({ ok: true, n: N, fps: FPS })
  }
  await _specLoad(song)
  expect([_specCur, asked]).toEqual([null, []])

  setItems([song], 0)
  for (const reply of [{ ok: false }, { ok: true, n: 0, fps: 30 }, { ok: true, n: 1e7, fps: 30 }]) {
    meta = () => Response.json(reply)
    await _specLoad(song)
    expect([_specCur, asked]).toEqual([null, []])
  }
})

test('the chunk that plays is loaded first, then what follows soon', async () => {
  setLeftAt(song, 55)
  await _specLoad(song)
  expect(asked).toEqual(['bytes=3848-7687', 'bytes=7688-9607', 'bytes=8-3847'])
})

test('deleting a song leaves the tables of its namesakes', async () => {
  const others = [`${KEY}0`, `seg:${KEY}0:1`]
  for (const key of [KEY, `seg:${KEY}:0`, `seg:${KEY}:11`, `specpg_${KEY}`, ...others])
    await idbPut('spec', key, 1)
  await _specDeleteAll(KEY)
  expect((await keys()).sort()).toEqual(others.sort())
})
