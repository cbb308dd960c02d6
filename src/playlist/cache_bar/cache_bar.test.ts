import { expect, test } from 'vitest'
import { startElement } from '../../audio/element'
import { openDatabase } from '../../core/db/db'
import { part } from '../../core/markup'
import { startStatus } from '../../core/status/status'
import { _plOnlineList, setOnlineList } from '../../online/cloud_rows'
import { _plCacheKeys } from '../../playback/copies/cache_delete'
import { _plItems, setItems } from '../../songs/list'
import { markDownload, noteCached } from '../../storage/download_state'
import { noteHeld } from '../../storage/whereabouts'
import { cacheBar } from './cache_bar'

test('the bar counts songs that a library has too, and its button frees them', async () => {
  startStatus()
  startElement()
  await openDatabase()
  expect(cacheBar(true)).toBe(undefined)
  const names = ['stored', 'loading', 'import']
  const keyOf = (name: string) => `${name}|9`
  setItems(
    names.map((name, i) => ({ name, size: 9, oid: ['1', '2', ''][i] })),
    -1,
  )
  setOnlineList([..._plOnlineList, { id: 'r', name: 'row', size: 9, fkey: 'row|9' }])
  for (const name of names) noteHeld(keyOf(name), { name, size: 4 * 1024 ** 2 })
  markDownload(keyOf('loading'), { progress: 0.5 })
  noteCached('row|9', { status: 'partial', bytes: 1024 ** 2, size: 9 * 1024 ** 2 })
  // The list is open: its rows stay where they are.
  expect(cacheBar(false)).toBe(undefined)
  document.body.append(cacheBar(true) as HTMLElement)
  expect(part('#plCacheBarTx').textContent).toBe('本机缓存 2 首 · 5.0M（离线也能听）')
  part('#plCacheBarClear').click()
  const agree = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === '删除缓存')
  agree?.click()
  await expect.poll(() => _plItems.map(({ name }) => name)).toEqual(['loading', 'import'])
  expect(_plCacheKeys()).toEqual([])
})
