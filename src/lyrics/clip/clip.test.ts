import { expect, test, vi } from 'vitest'
import { _plId3v2Size } from '../../storage/mp3'
import { _plAacClip } from './aac_clip'
import { flacClip } from './flac_clip'
import { mp3Clip } from './mp3_clip'
import { _mp4Desc } from './mp4_boxes'
import { _plMp4Clip } from './mp4_clip'
import { _plOggClip } from './ogg_clip'
import { _plNetSlice, _plRangeBytes, _plRangeFile, joinBytes, viewOf } from './source'
import { _biquadCoeffs, enhanceVocal } from './vocal_filter'
import { wavClip } from './wav'

type Part = number[] | Uint8Array | string
const bytes = (...parts: Part[]) =>
  joinBytes(
    parts.map((part) => (typeof part === 'string' ? new TextEncoder().encode(part) : Uint8Array.from(part))),
  )
const big = (...values: number[]) =>
  values.flatMap((value) => [24, 16, 8, 0].map((shift) => (value >>> shift) & 255))
const zeros = (count: number) => new Uint8Array(count)
const box = (type: string, ...parts: Part[]) => {
  const body = bytes(...parts)
  return bytes(big(body.length + 8), type, body)
}

// A sample holds its own number, 100 samples a second.
const AAC = [0x12, 0x10] // AAC-LC, 44.1 kHz, stereo
const esds = box('esds', zeros(4), [3, 25], zeros(3), [4, 17], zeros(13), [5, 2, ...AAC])
const track = (id: number, handler: string, ...table: Part[]) =>
  box(
    'trak',
    box('tkhd', zeros(12), big(id)),
    box(
      'mdia',
      box('mdhd', zeros(12), big(100)),
      box('hdlr', zeros(8), handler),
      box('minf', box('stbl', box('stsd', zeros(4), big(1), box('mp4a', zeros(28), esds)), ...table)),
    ),
  )
const samples = (data: Uint8Array) => {
  const found: number[] = []
  for (let i = 0; i < data.length; i += 9) {
    expect([...data.subarray(i, i + 7)]).toEqual([0xff, 0xf1, 0x50, 0x80, 1, 0x3f, 0xfc])
    found.push(viewOf(data).getUint16(i + 7))
  }
  return found
}
const numbers = (from: number, count: number) =>
  Uint8Array.from({ length: count * 2 }, (_, i) => (i % 2 ? from + (i >> 1) : (from + (i >> 1)) >> 8))

test('MP4: the samples of the stretch, each with a header', async () => {
  // Chunks of 3, 3 and then 4 samples, with a gap before each.
  const counts = [3, 3, ...Array(100).fill(4)]
  const data = counts.map((count, i) => bytes([9, 9], numbers(i < 2 ? i * 3 : 6 + (i - 2) * 4, count)))
  let at = 8
  const offsets = data.map(({ length }) => {
    at += length
    return at - length + 2
  })
  const file = bytes(
    box('mdat', ...data),
    box(
      'moov',
      track(1, 'vide'),
      track(
        2,
        'soun',
        box('stts', zeros(4), big(1, 406, 1)),
        box('stsc', zeros(4), big(2, 1, 3, 1, 3, 4, 1)),
        box('stsz', zeros(4), big(2, 406)),
        box('stco', zeros(4), big(offsets.length, ...offsets)),
      ),
    ),
  )
  const { data: clip, b } = await _plMp4Clip(new Blob([file]), 0.04, 0.12)
  expect([samples(clip), b]).toEqual([[4, 5, 6, 7, 8, 9, 10, 11, 12], 0.12])
  await expect(_plMp4Clip(new Blob([file]), 50, 60)).rejects.toThrow('裁剪定位失败')
  await expect(_plMp4Clip(new Blob([file.subarray(0, 800)]), 0, 1)).rejects.toThrow('缺少 moov')
})

test('MP4 in fragments: only those of the sound', async () => {
  const fragment = (id: number, time: number) => {
    const traf = (offset: number) =>
      box(
        'traf',
        box('tfhd', big(0x18, id, 1, 2)),
        box('tfdt', big(0, time)),
        box('trun', big(1, 10, offset)),
      )
    const size = box('moof', traf(0)).length
    return bytes(box('moof', traf(size + 8)), box('mdat', numbers(time + (id === 1 ? 500 : 0), 10)))
  }
  const moov = box('moov', track(1, 'vide'), track(2, 'soun'))
  const parts = [0, 10, 20, 30].flatMap((time) => [fragment(1, time), fragment(2, time)])
  const { data } = await _plMp4Clip(new Blob([moov, ...parts]), 0.15, 0.22)
  expect(samples(data)).toEqual([15, 16, 17, 18, 19, 20, 21])
})

/** 400 s of Vorbis in pages of one second; a page with the beginning of a long packet comes before every fifth. */
function ogg() {
  const page = (flags: number, granule: number, body: Uint8Array) => {
    const head = bytes('OggS', [0, flags], zeros(20), [1, body.length])
    viewOf(head).setBigInt64(6, BigInt(granule), true)
    return bytes(head, body)
  }
  const first = bytes([1], 'vorbis', zeros(5), [0x44, 0xac, 0, 0], zeros(14))
  const pages = [page(2, 0, first), page(0, -1, zeros(200)), page(0, 0, zeros(200))]
  for (let i = 1; i <= 400; i++) {
    if (i % 5 === 0) pages.push(page(0, -1, zeros(250).fill(i)))
    pages.push(page(i === 400 ? 4 : 0, i * 44_100, zeros(250).fill(i)))
  }
  return joinBytes(pages)
}

test.each([
  [200, 199, 18],
  [0, 0, 17],
  [395, 394, 6],
])('Ogg from second %i: whole pages, which begin at second %i', async (a, from, seconds) => {
  const clip = await _plOggClip(new Blob([ogg()]), a, a + 15)
  expect(clip.from).toBe(from - (from ? 1 : 0))
  const found: number[][] = []
  for (let i = 0; i < clip.data.length; ) {
    const page = clip.data.subarray(i, i + 28 + (clip.data[i + 27] as number))
    const view = viewOf(page)
    found.push([view.getUint32(18, true), Number(view.getBigInt64(6, true)) / 44_100, page[5] as number])
    i += page.length
  }
  const sound = found.slice(3).filter(([, granule]) => (granule as number) > 0)
  expect(found.map(([number]) => number)).toEqual(found.map((_, i) => i))
  expect(sound.map(([, granule]) => granule)).toEqual(sound.map((_, i) => i + 1))
  expect(sound.length).toBe(seconds + (from ? 1 : 0))
  expect(found.filter(([, , flags]) => (flags as number) & 4)).toEqual([found.at(-1)])
})

test('FLAC: the place is found where the bit rate changes, with few reads', async () => {
  const crc = (header: number[]) =>
    header.reduce((sum, byte) => {
      let crc = sum ^ byte
      for (let bit = 0; bit < 8; bit++) crc = ((crc << 1) ^ (crc & 128 ? 0x107 : 0)) & 255
      return crc
    }, 0)
  const frame = (number: number) => {
    const name = number < 128 ? [number] : number < 2048 ? [0xc0 | (number >> 6), 0x80 | (number & 63)] : []
    const header = [
      0xff,
      0xf8,
      0xc9,
      0x18,
      ...(name.length ? name : [0xe0 | (number >> 12), 0x80 | ((number >> 6) & 63), 0x80 | (number & 63)]),
    ]
    // The first half is nearly silent. The rest holds what looks like a frame, but for its checksum.
    return bytes(
      header,
      [crc(header)],
      zeros(number < 2000 ? 40 : 4000),
      [0xff, 0xf8, 0xc9, 0x18, 5, 0],
      zeros(10),
    )
  }
  const info = bytes([0x10, 0, 0x10, 0], zeros(6), [0x0a, 0xc4, 0x42, 0xf0], big(4000 * 4096), zeros(16))
  const file = new Blob([
    bytes('fLaC', [0x80, 0, 0, 34], info),
    ...Array.from({ length: 4000 }, (_, i) => frame(i)),
  ])
  const slice = vi.spyOn(file, 'slice')
  const clip = await flacClip(file, 200, 215, 0)
  const [first] = [viewOf(clip?.data as Uint8Array).getUint32(42)]
  expect(first).toBe(0xfff8c918)
  expect(clip?.b).toBeCloseTo(215, 0)
  expect(((clip?.b as number) * 44_100) % 4096).toBeCloseTo(0, 3)
  const read = slice.mock.results.reduce((sum, { value }) => sum + value.size, 0)
  expect(read).toBeLessThan(2e6)
})

/** MP3 frames of 1152 samples at 44.1 kHz, with these bit rates. */
const mp3 = (rates: number[]) =>
  rates.map((rate) => {
    const size = Math.floor((144_000 * rate) / 44_100)
    return bytes([0xff, 0xfb, rate === 128 ? 0x90 : 0x50, 0], zeros(size - 4).fill(1))
  })
const FRAME_SEC = 1152 / 44_100

test.each([
  ['constant', 0, 80],
  ['changing, played from the start', 2000, 0],
])('MP3 of a rate that is %s', async (_, quiet, since) => {
  const frames = mp3(Array.from({ length: 4000 }, (_, i) => (i < quiet ? 64 : 128)))
  const file = new File([bytes('ID3', [4, 0, 0, 0, 0, 7, 104]), zeros(1000), ...frames], 'x.mp3')
  const clip = await mp3Clip(file, 4000 * FRAME_SEC, 45, 60, { since })
  expect(clip?.b).toBeCloseTo(60, 1)
  // The frames of 15 s, which end where it says.
  const end = Math.round((clip?.b as number) / FRAME_SEC)
  const expected = frames.slice(end - Math.round(15 / FRAME_SEC), end)
  const size = expected.reduce((sum, { length }) => sum + length, 0)
  expect(Math.abs((clip?.data.length as number) - size)).toBeLessThan(900)
})

test('MP3 with an index: a jump to the edge of two marks starts from the earlier one, as in browsers', async () => {
  const frames = mp3(Array(4001).fill(128))
  const marks = Array.from({ length: 100 }, (_, i) => (i < 50 ? Math.floor(i * 2.56) : 255))
  frames[0]?.set(bytes('Xing', big(5, 4000), marks), 36)
  // Players tell a little less than all frames last.
  const told = 4000 * FRAME_SEC - 0.03
  const clip = await mp3Clip(new File(frames, 'x.mp3'), told, 53, 68, { since: told / 2 })
  expect(clip?.b).toBeCloseTo(68, 1)
  expect((clip?.data.length as number) / 16_000).toBeCloseTo(15, 0)
})

test('raw AAC: frames are counted from the first one behind the tag', async () => {
  const frame = (i: number) => bytes([0xff, 0xf1, 0x50, 0x80, 1, 0x3f, 0xfc], [i >> 8, i])
  const file = [
    bytes('ID3', [4, 0, 0, 0, 0, 0, 100]),
    zeros(100).fill(0xff),
    ...Array.from({ length: 3000 }, (_, i) => frame(i)),
  ]
  const { data, from, b } = await _plAacClip(new Blob(file), 30, 45)
  expect([viewOf(data).getUint16(7), viewOf(data).getUint16(data.length - 2)]).toEqual([1290, 1938])
  expect([from, b].map((sec) => (sec * 44_100) / 1024)).toEqual([1290, 1939])
  await expect(_plAacClip(new Blob([zeros(5000)]), 0, 15)).rejects.toThrow('AAC')
})

test('windows come from the nearest place, and never as a whole song', async () => {
  const reply = (status: number, size: number) => async () => new Response(zeros(size), { status })
  const fetched = vi.spyOn(globalThis, 'fetch').mockImplementation(reply(206, 9000))
  const file = new File([zeros(5000)], 'x')
  const item = { name: 'x', url: 'http://songs/x', file }
  expect((await _plRangeBytes(item, 0, 9000)).length).toBe(5000)
  expect(fetched).not.toHaveBeenCalled()
  expect((await _plRangeBytes(item, 0, 9100)).length).toBe(9000)
  expect(new Headers(fetched.mock.lastCall?.[1]?.headers).get('range')).toBe('bytes=0-9099')
  fetched.mockImplementation(reply(200, 9))
  expect(await _plNetSlice(item, 0, 9)).toBeNull()
  const song = _plRangeFile(item, 9 * 2 ** 20)
  expect([song.slice(10.7, 99.2).size, song.slice(2 ** 20 * 8.5).size]).toEqual([89, 2 ** 19])
  await expect(song.arrayBuffer()).rejects.toThrow('（9MB）')
  fetched.mockRestore()
})

test('sizes of tags and descriptors', () => {
  expect(_plId3v2Size(bytes('ID3', [4, 0, 0x10, 0, 0, 2, 1]))).toBe(277)
  expect(_mp4Desc(Uint8Array.of(3, 0x80, 0x80, 0x80, 0x22), 0, 5)).toEqual({ tag: 3, s: 5, e: 39 })
})

test('the filter for voices takes the bass out and leaves silence alone', () => {
  const rounded = (values: number[]) => values.map((value) => Math.round(value * 1e6) / 1e6)
  expect(rounded(_biquadCoeffs('highpass', 48_000, 150))).toEqual([
    0.98621, -1.97242, 0.98621, -1.97223, 0.97261,
  ])
  expect(rounded(_biquadCoeffs('highshelf', 48_000, 3000, 4))).toEqual([
    1.47837, -2.152012, 0.8133, -1.332058, 0.471716,
  ])
  const tone = (hz: number, loud: number) =>
    Int16Array.from({ length: 48_000 }, (_, i) => loud * Math.sin((2 * Math.PI * hz * i) / 48_000))
  const peak = (samples: Int16Array) => Math.max(...samples.map(Math.abs)) / 32768
  expect(peak(enhanceVocal(tone(1000, 8000), 48_000))).toBeCloseTo(0.89, 1)
  expect(peak(enhanceVocal(tone(1000, 300), 48_000))).toBeLessThan(0.012)
  // Ten times as loud at first, a kick is below the voice in the end.
  const end = (samples: Int16Array) => peak(samples.subarray(24_000))
  expect(end(enhanceVocal(tone(30, 3000), 48_000))).toBeLessThan(end(enhanceVocal(tone(1000, 300), 48_000)))
})

test.each([
  {
    name: '24 bits',
    kind: 1,
    bits: 24,
    put: (view: DataView, at: number, n: number) => view.setInt16(at + 1, n, true),
  },
  {
    name: '32 bits',
    kind: 3,
    bits: 32,
    put: (view: DataView, at: number, n: number) => view.setFloat32(at, n / 32_767, true),
  },
])('WAV of $name: the stretch in 16', async ({ kind, bits, put }) => {
  const size = bits / 8
  const file = new DataView(new ArrayBuffer(44 + 300 * size))
  const write = (at: number, text: string) => new Uint8Array(file.buffer).set(bytes(text), at)
  write(0, 'RIFF....WAVEfmt ')
  file.setUint32(16, 16, true)
  file.setUint16(20, kind, true)
  file.setUint16(22, 1, true)
  file.setUint32(24, 100, true)
  file.setUint16(34, bits, true)
  write(36, 'data')
  file.setUint32(40, 300 * size, true)
  for (let i = 0; i < 300; i++) put(file, 44 + i * size, 100 * i)
  const { data, b } = await wavClip(new Blob([file.buffer]), 1, 2)
  const sound = new Int16Array(data.buffer, 44)
  expect([sound.length, sound[0], sound.at(-1), b]).toEqual([100, 10_000, 19_900, 2])
})
