import { expect, onTestFinished, test } from 'vitest'
import { Policy } from '../../core/platform/platform'
import type { PlaylistItem } from '../../songs/list'
import { _plBigFile, _plBigLocalRaw } from '../../storage/big_files'
import { _audioMime, fileUrl } from '../../storage/file_url'
import {
  _BIG_LOCAL_SEG,
  _big,
  _plBigByteOfTime,
  _plBigPrepare,
  _plBigSegCount,
  _plBigSegOfTime,
  _plBigSegStartTime,
  _plBigSegUrl,
  inPieces,
} from './pieces'
import type { Source } from './source'

const MIB = 1024 ** 2
/** Frame headers of 128 kbit/s after 417 other bytes; the first frame may hold the table of a variable rate. */
function mp3(size: number, frames = 0): File {
  const head = new Uint8Array(1000)
  head.set([0xff, 0xfb, 0x90, 0x00], 417)
  if (frames) {
    head.set(new TextEncoder().encode('Xing'), 417 + 36)
    new DataView(head.buffer).setUint32(417 + 40, 1)
    new DataView(head.buffer).setUint32(417 + 44, frames)
  }
  return new File([head, new Uint8Array(size - head.length)], 'x.mp3')
}

test('a big MP3 is cut into pieces, and its bytes and seconds agree', async () => {
  const item: PlaylistItem = { name: 'x', file: mp3(30_000_000), size: 30_000_000 }
  expect(_plBigSegCount(item)).toBe(1)
  expect(await _plBigPrepare(item)).toBe(true)
  expect(_big(item)).toMatchObject({ off: 417, br: 128000, fullDur: 1874.9739375 })
  expect([_plBigSegCount(item), _plBigSegStartTime(item, 2)]).toEqual([3, 1572.8379375])
  for (const [sec, byte, piece] of [
    [-5, 417, 0],
    [60, 960417, 0],
    [900, 14400417, 1],
    [9999, 30_000_000, 2],
  ] as const)
    expect([sec, _plBigByteOfTime(item, sec), _plBigSegOfTime(item, sec)]).toEqual([sec, byte, piece])

  const urls = [0, 1, 2].map((i) => _plBigSegUrl(item, i))
  expect(Object.keys(_big(item)?.urls ?? {})).toEqual(['1', '2'])
  await expect(fetch(urls[0] as string)).rejects.toThrow()
  const last = await (await fetch(urls[2] as string)).blob()
  expect([last.size, last.type]).toEqual([30_000_000 - 2 * _BIG_LOCAL_SEG, 'audio/mpeg'])
})

test('an iPhone gets piece after piece, and each once more when it cannot be read', async () => {
  const item: PlaylistItem = { name: 'x', file: mp3(30_000_000), size: 30_000_000 }
  await _plBigPrepare(item)
  expect(inPieces(item)).toBeNull()
  Object.assign(Policy, { bigFile: 'sw-stream' })
  onTestFinished(() => void Object.assign(Policy, { bigFile: 'auto' }))
  const source = inPieces(item) as Source
  const seen = [900]
  for (let at: number | null | undefined = 900; at != null; at = source.next?.(at)) {
    expect(source.address(at)).toMatch('blob:')
    seen.push(Math.round(source.begins?.() ?? 0))
  }
  expect(seen).toEqual([900, 786, 1573])
  expect([source.holds?.(1572), source.holds?.(1574)]).toEqual([false, true])
  const before = source.address(1600)
  expect(source.failed?.(false)).toBe('soon')
  expect(source.address(1600)).not.toBe(before)
  expect(source.failed?.(false)).toBe('told')
})

test('a variable rate is measured over the whole song', async () => {
  const item: PlaylistItem = { name: 'x', file: mp3(30_000_000, 100_000), size: 30_000_000 }
  expect(await _plBigPrepare(item)).toBe(true)
  expect(_big(item)?.fullDur).toBeCloseTo((100_000 * 1152) / 44100)
})

test('which songs count as big', () => {
  const size = (bytes: number) => ({ size: bytes }) as File
  for (const [item, big, file] of [
    [{ file: size(24 * MIB) }, false, false],
    [{ file: size(24 * MIB + 1) }, true, true],
    [{ file: size(30 * MIB), oid: '1' }, false, true],
    [{ file: size(30 * MIB + 1), oid: '1' }, true, true],
    [{ file: size(90 * MIB), partial: true }, false, true],
    [{ size: 90 * MIB, online: true }, false, false],
  ] as const)
    expect([item, _plBigLocalRaw({ name: 'x', ...item }), _plBigFile({ name: 'x', ...item })]).toEqual([
      item,
      big,
      file,
    ])
})

test('every local address says what it holds', async () => {
  expect([_audioMime('a.b.FLAC'), _audioMime('a'), _audioMime('a.flac', 'audio/x')]).toEqual([
    'audio/flac',
    'audio/mpeg',
    'audio/x',
  ])
  const url = fileUrl({ name: 'x', file: new File(['abc'], 'x') })
  expect((await (await fetch(url)).blob()).type).toBe('audio/mpeg')
})
