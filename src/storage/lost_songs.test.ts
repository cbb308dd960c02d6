import { expect, test, vi } from 'vitest'
import { openDatabase } from '../core/db/db'
import { _zvDialogEl } from '../core/dialog/dialog'
import { startStatus } from '../core/status/status'
import { _plRestoreLibrary } from './restore'

test('songs that went with their database are told by the first start that lives long enough, on a full disk too', async () => {
  Object.assign(localStorage, { zv_db_mark: 'old', zv_own_songs: '3' })
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  startStatus()
  await openDatabase()
  expect(localStorage.zv_db_mark).toBe('old')
  await _plRestoreLibrary()
  expect(_zvDialogEl?.textContent).toContain('浏览器清除了本机的 3 首歌（磁盘空间不足）')
  expect(localStorage.zv_db_mark).not.toBe('old')
  expect(localStorage.zv_own_songs).toBe('0')
})
