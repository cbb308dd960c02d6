import { beforeEach, expect, test, vi } from 'vitest'
import { tone } from '../../test/tone'
import { _zvFolderName, _zvRelPut, startImportPaths } from '../songs/import_paths'
import { __zvDur, heardLength, heardToEnd, startDurations } from './durations'

beforeEach(() => {
  localStorage.clear()
  localStorage.zv_dur_v1 = JSON.stringify({ a: 123.456, b: -3, c: 'abc' })
  startDurations()
})

test('keeps sound lengths only, and leaves small differences', () => {
  expect([__zvDur.count(), __zvDur.get('a')]).toEqual([1, 123.5])
  expect([0, -1, Number.NaN].map((sec) => __zvDur.put('x', sec))).toEqual([false, false, false])
  for (const [sec, kept] of [
    [200.04, 200],
    [200.5, 200],
    [200.7, 200.7],
  ] as const) {
    expect(__zvDur.put('x', sec)).toBe(true)
    expect(__zvDur.get('x')).toBe(kept)
  }
  expect([59.6, 3725].map(__zvDur.mmss)).toEqual(['1:00', '62:05'])
})

test('where a song has ended counts for more than what its header tells', () => {
  heardToEnd('a', 123.6)
  expect(heardLength('a')).toBe(0)
  heardToEnd('a', 60.04)
  __zvDur.put('a', 140)
  expect([__zvDur.get('a'), heardLength('a')]).toEqual([60, 60])
  __zvDur.del('a')
  expect(__zvDur.get('a')).toBe(0)
})

test('the key added first leaves first, and the rest is stored', () => {
  for (let i = 1; i <= 8000; i++) __zvDur.put(`k${i}`, i)
  expect([__zvDur.get('a'), __zvDur.get('k1')]).toEqual([0, 1])
  dispatchEvent(new Event('pagehide'))
  __zvDur.flush()
  __zvDur.reload()
  expect(__zvDur.count()).toBe(8000)
})

test('measures unknown songs, each once, and of a part all of the song', async () => {
  const long = tone('b', 4)
  const part = new File([long.slice(0, long.size / 2)], 'b.wav')
  const entries: Record<string, object> = {
    good: { file: tone('a', 1) },
    part: { file: part, size: long.size, partial: true },
    broken: { file: new File(['no'], 'x') },
    none: {},
  }
  const onOne = vi.fn()
  const probe = () =>
    __zvDur.probeKeys(['a', 'good', 'part', 'broken', 'none', '?'], (k) => entries[k] as never, onOne)
  expect([probe(), probe()]).toEqual([4, 0])
  await expect.poll(() => onOne).toHaveBeenCalledWith('good', 1)
  await expect.poll(() => onOne).toHaveBeenCalledWith('part', expect.closeTo(4, 1))
})

test('the folder of an imported song', () => {
  startImportPaths()
  const cases = { 'Music\\Pop\\a.mp3': 'Music/Pop', '/a.mp3': '/', Pop: 'Pop', '': '未分类' }
  for (const [path, folder] of Object.entries(cases)) {
    _zvRelPut(`${path}|1`, path)
    expect(_zvFolderName({ name: path, size: 1 })).toBe(folder)
  }
})
