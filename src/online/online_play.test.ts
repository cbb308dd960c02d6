import { beforeEach, expect, test, vi } from 'vitest'
import { tone } from '../../test/tone'
import { startApiBase } from '../core/server/api_base'
import { startElement } from '../playback/element'
import { _plIdx, _plItems, setItems } from '../playback/list'
import { _plPlay } from '../playback/play'
import { _plCaching } from '../storage/download_state'
import { _plPlayOnline } from './online_play'

const row = { id: '7.mp3', name: 'far', size: 7, fkey: 'far|7' }

beforeEach(() => {
  startApiBase()
  startElement()
  _plCaching.clear()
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
