import { beforeEach, expect, test, vi } from 'vitest'
import { startElement } from '../audio/element'
import { idbGet, idbKeys, idbPut, openDatabase } from '../core/db/db'
import { startStatus } from '../core/status/status'
import { _plItems, setItems } from '../songs/list'
import { _dlSegKey, _PL_SEG } from './chunks'
import { _dlCacheMap, noteCached } from './download_state'
import { whileImporting } from './importing'
import { chunksOf } from './part'
import {
  _opfEvictToBudget,
  _opfName,
  _opfScan,
  _opfSongsDir,
  _opfStoreLocalFile,
  _opfWriteAll,
  opfFile,
  opfMetaKey,
} from './private_store'
import { loadFile } from './song_file'
import { _opfList, noteHeld } from './whereabouts'

vi.mock('/src/core/platform/platform', async (original) => ({
  ...(await original<typeof import('../core/platform/platform')>()),
  _TOUCH_DEV: true,
}))

beforeEach(async () => {
  startStatus()
  startElement()
  await openDatabase()
  const dir = await _opfSongsDir()
  for await (const name of dir?.keys() ?? []) await dir?.removeEntry(name)
  for (const key of _opfList.keys()) noteHeld(key, null)
  for (const key of _dlCacheMap.keys()) noteCached(key, null)
  setItems([], -1)
})

const put = (key: string, text = 'song', oid = '') =>
  _opfStoreLocalFile(key, key, text.length, new File([text], key), oid)

test('a stored song is found again at the next start, a broken-off one is not', async () => {
  expect(await put('50% a/b:c|4')).toBe(true)
  const dir = await _opfSongsDir()
  const begin = (key: string) => dir?.getFileHandle(_opfName(key), { create: true })
  await begin('killed|9')
  await idbPut('meta', opfMetaKey('deleted|9'), { size: 9 })
  const half = await begin('half|9')
  // Another page is in the middle of it.
  const writing = await half?.createWritable()
  await writing?.write('half')
  for (const key of _opfList.keys()) noteHeld(key, null)
  await _opfScan()
  await writing?.close()
  expect([await opfFile('killed|9'), await (await opfFile('half|9'))?.text()]).toEqual([null, 'half'])
  expect([..._opfList.keys()]).toEqual(['50% a/b:c|4'])
  expect(_dlCacheMap.get('50% a/b:c|4')).toEqual({ status: 'full' })
  expect(await idbKeys('meta', opfMetaKey(''))).toEqual([opfMetaKey('50% a/b:c|4')])
  expect(await (await opfFile('50% a/b:c|4'))?.text()).toBe('song')
})

test('an empty file is deleted when its song is played, unless another tab may be writing it', async () => {
  const play = () => loadFile({ name: 'new', size: 3, opfKey: 'new|3' })
  await (await _opfSongsDir())?.getFileHandle(_opfName('new|3'), { create: true })
  expect([await whileImporting(play), (await opfFile('new|3'))?.size]).toEqual(['empty', 0])
  expect([await play(), await opfFile('new|3')]).toEqual(['empty', null])
})

test('a store that ends early leaves what was there and says so', async () => {
  await put('a|4')
  const short = new File(['so'], 'a')
  expect(await _opfStoreLocalFile('b|4', 'b', 4, short)).toBe(false)
  const unreadable = { slice: () => Promise.reject(new Error('gone')) } as unknown as File
  expect(await _opfStoreLocalFile('a|4', 'a', 4, unreadable)).toBe(false)
  await _opfScan()
  expect([..._opfList.keys()]).toEqual(['a|4'])
  expect(await (await opfFile('a|4'))?.text()).toBe('song')
})

test('copies a download only when all of it is there', async () => {
  const size = _PL_SEG + 4000
  await idbPut('files', _dlSegKey('d|1', 0), new ArrayBuffer(_PL_SEG))
  expect(await _opfWriteAll('d|1', 'd', chunksOf('d|1', size))).toBeNull()
  expect(await opfFile('d|1')).toBeNull()
  await idbPut('files', _dlSegKey('d|1', 1), new ArrayBuffer(4000))
  expect((await _opfWriteAll('d|1', 'd', chunksOf('d|1', size), '7', 'home'))?.size).toBe(size)
  expect(await idbGet('meta', opfMetaKey('d|1'))).toMatchObject({ oid: '7', lib: 'home' })
})

test('over the budget the oldest downloads go: never an import, never the song that plays', async () => {
  vi.spyOn(navigator.storage, 'estimate').mockResolvedValue({ quota: 2e9 })
  const songs = ['import|4', 'import that a library has|4', 'playing|4', 'old|4', 'new|4']
  for (const [i, key] of songs.entries()) {
    await put(key, 'song', i ? `${i}` : '')
    noteHeld(key, { name: '', size: 4e8 })
  }
  // Somebody else's, who is not in view.
  await idbPut('meta', 'library@ann', [{ key: songs[1], oid: '1', kept: 'here' }])
  noteHeld('import without a record|4', { name: '', size: 4e8 })
  setItems(
    ['playing', 'old'].map((name) => ({ name, size: 4, opfKey: `${name}|4` })),
    0,
  )
  const old = _plItems[1]
  await loadFile(old as object as (typeof _plItems)[0])
  expect(await old?.file?.text()).toBe('song')
  await _opfEvictToBudget()
  const left = [...songs.filter((key) => key !== 'old|4'), 'import without a record|4']
  expect([..._opfList.keys()]).toEqual(left)
  // Its entry stays, and no longer holds a file that cannot be read.
  expect(_plItems[1]).toMatchObject({ file: null, opfKey: 'old|4' })
})
