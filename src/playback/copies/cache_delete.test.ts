import { beforeEach, expect, test } from 'vitest'
import { tone } from '../../../test/tone'
import { playerAudio, startElement } from '../../audio/element'
import { idbDel, idbKeys, idbPut, openDatabase } from '../../core/db/db'
import { startStatus } from '../../core/status/status'
import { _plOnlineList, setOnlineList } from '../../online/cloud_rows'
import { _plKey } from '../../songs/key'
import { _plItems, type PlaylistItem, setItems } from '../../songs/list'
import { _dlCacheMap, noteCached } from '../../storage/download_state'
import { _plLibReadyResolve } from '../../storage/library_ready'
import { readLibraries, saveLibrary } from '../../storage/library_record'
import { _opfStoreLocalFile, opfFile } from '../../storage/private_store'
import { _opfList, isWholeHere, noteHeld, setFile } from '../../storage/whereabouts'
import { _plPlay } from '../play'
import { _plCacheDeleteKeys, _plCacheKeys, finishDeletions, startCacheDelete } from './cache_delete'

const song = (name: string, oid = ''): PlaylistItem => {
  const file = tone(name, 90)
  return { name, file, size: file.size, oid }
}
const keyOf = (name: string) => `${name}|${song(name).size}`

beforeEach(async () => {
  startStatus()
  startElement()
  await openDatabase()
  _plLibReadyResolve()
  for (const store of ['files', 'meta'] as const) await idbDel(store, await idbKeys(store))
  for (const key of _dlCacheMap.keys()) noteCached(key, null)
  for (const key of _opfList.keys()) noteHeld(key, null)
  setOnlineList([])
})

test.each([
  { why: 'not yet named by the library', more: {} },
  { why: 'named by the library', more: { oid: 'r1', lib: 'home', ext: 'mp3' } },
])(
  'deletes one song’s chunks and no other’s; the user’s own import, $why, streams from then on',
  async ({ more }) => {
    const own = { ...song('own'), ...more }
    setItems([own], -1)
    const key = _plKey(own)
    setOnlineList([..._plOnlineList, { id: 'r1', name: 'own', size: own.size ?? 0, fkey: key, _lib: 'home' }])
    for (const one of [key, `lf:${key}:0`, `dl:${key}:12`, `dl:${key}:x|1:0`]) await idbPut('files', one, 1)
    noteCached(key, { status: 'full' })
    await _plCacheDeleteKeys([key])
    expect(await idbKeys('files')).toEqual([`dl:${key}:x|1:0`])
    expect(_plItems).toMatchObject([{ name: 'own', file: null, opfKey: key, oid: 'r1', lib: 'home' }])
  },
)

test('a file in the folder that the user has chosen is no copy to clear, nor is what somebody else has imported', async () => {
  setItems(
    [
      { name: 'd', size: 1, oid: 'd', dirFile: 'd.mp3' },
      ...['theirs', 'loaded', 'c'].map((name) => ({ name, size: 1, oid: name })),
    ],
    -1,
  )
  for (const item of _plItems) noteCached(_plKey(item), { status: 'full' })
  await idbPut('meta', 'library@them', [
    { key: 'theirs|1', oid: 'theirs', kept: 'here' },
    { key: 'loaded|1', oid: 'loaded' },
  ])
  await readLibraries()
  expect(_plCacheKeys()).toEqual(['loaded|1', 'c|1'])
})

test('what another tab imports just then stays', async () => {
  setItems(['a', 'b'].map((name) => ({ name, size: 1, oid: name })))
  await saveLibrary()
  for (const key of ['a|1', 'lf:a|1:0', 'b|1', 'lf:b|1:0']) await idbPut('files', key, 1)
  await idbPut('meta', 'library', [{ key: 'a|1', oid: 'a', ext: 'mp3' }])
  await _plCacheDeleteKeys(['a|1', 'b|1'])
  expect(await idbKeys('files')).toEqual(['a|1', 'lf:a|1:0'])
})

test('what another tab has cleared is welcome again, and what is just being imported stays', async () => {
  startCacheDelete()
  const [stored, coming] = [song('stored', '1'), song('coming', '2')]
  setItems(
    [
      { ...stored, kept: 'here', ext: 'mp3' },
      { ...coming, ext: 'mp3' },
    ],
    -1,
  )
  const newValue = JSON.stringify([_plKey(stored), _plKey(coming)])
  dispatchEvent(new StorageEvent('storage', { key: 'zv_copies_cleared', newValue }))
  expect(_plItems.map(isWholeHere)).toEqual([false, true])
})

test('the song that plays goes on, and its file goes after it, or at the next start', async () => {
  const [now, next] = [song('now', '1'), song('next', '2')]
  for (const item of [now, next]) {
    const [key, { file }] = [_plKey(item), item]
    await _opfStoreLocalFile(key, item.name, file?.size ?? 0, file, item.oid)
    setFile(item, (await opfFile(key)) as File)
  }
  setItems([now, next], -1)
  const there = () => Promise.all([keyOf('now'), keyOf('next')].map(async (key) => !!(await opfFile(key))))
  _plPlay(0)
  const el = playerAudio
  await expect.poll(() => el.currentTime).toBeGreaterThan(0.1)
  await _plCacheDeleteKeys([keyOf('now'), keyOf('next')])
  expect([await there(), _plItems.length, _plCacheKeys()]).toEqual([[true, false], 1, []])
  el.currentTime = 75
  await expect.poll(() => el.currentTime).toBeGreaterThan(75.1)

  await finishDeletions() // the page was closed
  expect(await there()).toEqual([false, false])
})
