import { expect, test } from 'vitest'
import { _plKey } from '../songs/key'
import { setItems } from '../songs/list'
import { __zvTagSave } from '../songs/tags'
import { markDownload, noteCached } from '../storage/download_state'
import { setQuery } from './list_state'
import { _plCover, _plCoverIdx, _plExtOf, _plHi, _plInitial, _plSizeEl } from './row'

test.each([
  ['01 晴天', '晴'],
  ['《夜曲》', '夜'],
  ['★ Star', 'S'],
  ['🎵 Party', '🎵'],
  ['\u200f مرحبا', 'م'],
  ['123 ---', '♪'],
])('%s is known by its first letter', (name, sign) => expect(_plInitial(name)).toBe(sign))

test('a name keeps its colour, also where the sum runs over', () => {
  expect(['', '晴天', 'polygenelubricants'].map(_plCoverIdx)).toEqual([0, 5, 0])
})

test('a song with tags stands under the letter of its title, in the colour that it had', () => {
  const song = { name: 'track07' }
  const before = _plCover(song, false, false)
  __zvTagSave(_plKey(song), { t: '海边', a: '', al: '' })
  const after = _plCover(song, false, false)
  expect([before.textContent, after.textContent]).toEqual(['t', '海'])
  expect(after.style.color).toBe(before.style.color)
})

test('the type of a file comes from whoever knows it', () => {
  const file = new File(['x'], 'Song.FLAC')
  const types = [{ name: 'a', file }, { name: 'a.torrent' }, { name: 'a', oid: '7.m4a' }, { name: 'a' }]
  expect(types.map(_plExtOf)).toEqual(['FLAC', '', 'M4A', ''])
})

test.each([
  ['a b', 'Abba', ['A', 'b', 'b', 'a']],
  ['ab abba', 'Abba', ['Abba']],
  ['<b>', 'x<B>y', ['<B>']],
  ['x', 'none', []],
])('a search for "%s" marks in %s', (query, text, hits) => {
  setQuery(query)
  const el = document.createElement('p')
  _plHi(el, text)
  setQuery('')
  expect(el.textContent).toBe(text)
  expect([...el.querySelectorAll('mark')].map((mark) => mark.textContent)).toEqual(hits)
})

test("a library's song tells of its download, the latest news first", () => {
  const song = { id: '1', name: 's', size: 20 * 1024 ** 2, fkey: `s|${20 * 1024 ** 2}` }
  const end = () => _plSizeEl(song, true)?.textContent
  const seen = [end()]
  noteCached(song.fkey, { status: 'full' })
  seen.push(end())
  markDownload(song.fkey, { retries: 2 })
  markDownload(song.fkey, { progress: 0.416 }) // stays while the retry waits
  seen.push(end())
  markDownload(song.fkey, { failure: '没有网络' })
  seen.push(end())
  markDownload(song.fkey, { running: true })
  seen.push(end())
  expect(seen).toEqual(['⬇ 20.0M', '✓ 已下载', '↻ 重试 2/4', '⚠ 重试', '⬇ 42%'])
  expect(_plSizeEl({ ...song, size: 0 }, true)).toBeNull()

  const other = { ...song, name: 't', fkey: `t|${song.size}` }
  setItems([{ name: 't', size: song.size, idbKey: other.fkey }], 0)
  expect(_plSizeEl(other, true)?.textContent).toBe('✓ 已下载')
})
