import { beforeEach, expect, test, vi } from 'vitest'
import { tone } from '../../test/tone'
import { startElement } from '../audio/element'
import { startApiBase } from '../core/server/api_base'
import { _libConnect, _libUpsert, settleOfficial } from '../online/registry'
import { _plIdx, _plItems, setItems } from '../songs/list'
import { markDownload } from '../storage/download_state'
import { _plPlay } from './play'
import { _plPlayOnline } from './play_online'

const row = { id: '7.mp3', name: 'far', size: 7, fkey: 'far|7' }

beforeEach(() => {
  startApiBase()
  startElement()
  markDownload(row.fkey, { running: undefined })
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('no network'))
  setItems([{ name: 'near', file: tone('near', 5) }], -1)
})

test('two quick taps on a song of a library put it into the list once', async () => {
  await Promise.all([_plPlayOnline(row), _plPlayOnline(row)])
  expect(_plItems.map(({ name }) => name)).toEqual(['near', 'far'])
  expect([_plIdx, _plItems[1]?.url]).toEqual([1, expect.stringContaining('/api/online/file?id=7.mp3')])
})

test('a song that the user chose since is not interrupted', async () => {
  const slow = _plPlayOnline(row)
  _plPlay(0)
  await slow
  expect([_plIdx, _plItems.length]).toEqual([0, 1])
})

test('a song whose library is closed to the user plays from the one where they tapped it', async () => {
  settleOfficial(location.origin)
  const home = _libUpsert('https://home')?.id as string
  _libConnect(home)
  const url = `${location.origin}/api/online/file?id=1.mp3`
  setItems([{ name: 'far', size: 7, online: true, oid: '1.mp3', lib: 'official', url }], -1)
  await _plPlayOnline({ ...row, _lib: home })
  expect(_plItems).toMatchObject([{ oid: '7.mp3', lib: home, url: 'https://home/api/online/file?id=7.mp3' }])
})
