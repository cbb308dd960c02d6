import { afterEach, expect, test, vi } from 'vitest'
import { idbPut, openDatabase } from '../core/db/db'
import type { PlaylistItem } from '../songs/list'
import { _specBytes } from './byte_source'
import { _dlSegKey, _lfSegKey, _PL_SEG } from './chunks'
import { _mp3HeadInfo, mp3Frame } from './mp3'

afterEach(() => vi.restoreAllMocks())

test('reads a span of bytes wherever the song lies, and over the network only what is not here', async () => {
  await openDatabase()
  const asked = vi.spyOn(window, 'fetch').mockImplementation(async (_url, init) => {
    const [, a = 0, b = 0] = /(\d+)-(\d+)/.exec(String(new Headers(init?.headers).get('range'))) ?? []
    return new Response(new Uint8Array(Number(b) - Number(a) + 1).fill(9), { status: 206 })
  })
  const chunk = (value: number, size = _PL_SEG) => new Uint8Array(size).fill(value).buffer
  const file = new File([new Uint8Array([0, 1, 2, 3, 4, 5, 6, 7, 8, 9])], 'ten')
  const online = { name: 'on:1', size: 9_000_000, url: 'http://library.test/1' }
  await idbPut('files', _dlSegKey('on:1|9000000', 0), chunk(1))
  await idbPut('files', _dlSegKey('on:1|9000000', 1), chunk(2))
  await idbPut('files', _dlSegKey('on:1|9000000', 2), chunk(3, 100))
  await idbPut('files', _lfSegKey('big|1', 0), new Blob([chunk(4, 50)]))
  const big = { name: 'big', size: 50, lfKey: 'big|1', url: 'http://library.test/2' }

  // First and last byte, and how many; the network answers with 9.
  const cases: [PlaylistItem, number, number, number[] | null][] = [
    [{ name: 'ten', file }, 5, 20, [5, 9, 5]],
    [{ name: 'ten', file }, 12, 20, null],
    [big, 40, 90, [4, 4, 10]],
    [{ ...big, lfKey: 'gone|1' }, 0, 10, null],
    [online, 0, 3_000_000, [1, 2, 3_000_000]],
    [online, 4_000_000, 5_000_000, [9, 9, 1_000_000]], // the last chunk is a broken-off one
    [{ name: 'none' }, 0, 10, null],
  ]
  for (const [item, a, b, want] of cases) {
    const bytes = await _specBytes(item, a, b)
    expect(bytes && [bytes[0], bytes.at(-1), bytes.length]).toEqual(want)
  }
  expect(asked).toHaveBeenCalledTimes(1)
  asked.mockResolvedValue(new Response('the whole song'))
  expect(await _specBytes(online, 6_000_000, 6_000_010)).toBeNull()
})

test('finds the first real MP3 frame', async () => {
  // Reserved version, Layer II, bit rate 15, sample rate 3.
  const lies = [0xff, 0xeb, 0x90, 0, 0xff, 0xfd, 0x90, 0, 0xff, 0xfb, 0xf0, 0, 0xff, 0xfb, 0x9c, 0]
  const cases: [number[], object | null][] = [
    [[0xff, 0xfb, 0x90, 0], { off: 0, br: 128_000, sr: 44_100, spf: 1152, flen: 417 }],
    [[...lies, 0xff, 0xfb, 0x92, 0], { off: 16, br: 128_000, sr: 44_100, spf: 1152, flen: 418 }],
    [[0xff, 0xf3, 0x80, 0], { off: 0, br: 64_000, sr: 22_050, spf: 576, flen: 208 }],
    [[0xff, 0xe3, 0x18, 0], { off: 0, br: 8000, sr: 8000, spf: 576, flen: 72 }],
    [lies, null],
    [[...new TextEncoder().encode('RIFF....WAVE'), 0xff, 0xfb, 0x90, 0], null],
    [[0xff, 0xf1, 0x50, 0x80, 0xff, 0xfb, 0x90, 0], null], // raw AAC
  ]
  for (const [bytes, head] of cases) expect(mp3Frame(new Uint8Array(bytes))).toEqual(head)

  // Behind a tag of 200,000 bytes, whose cover looks like a frame.
  const tagged = (...sound: number[]) => {
    const tag = new Uint8Array(200_010)
    tag.set([...new TextEncoder().encode('ID3'), 3, 0, 0, 0, 12, 26, 64, 0xff, 0xfb, 0x90, 0])
    return _mp3HeadInfo({ name: 'tagged', file: new File([tag, new Uint8Array(sound)], 'x') })
  }
  expect((await tagged(0xff, 0xf3, 0x80, 0))?.head).toMatchObject({ off: 200_010, br: 64_000 })
  expect(await tagged(...new TextEncoder().encode('fLaC'), 0xff, 0xfb, 0x90, 0)).toBeNull()
})
