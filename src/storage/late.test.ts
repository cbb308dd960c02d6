import { openDB } from 'idb'
import { expect, test, vi } from 'vitest'
import { openDatabase } from '../core/db/db'
import { IDB_NAME } from '../core/db/schema'
import { startStatus } from '../core/status/status'
import { _plKey } from '../songs/key'
import { _plItems, setItems } from '../songs/list'
import { _plLibReadyResolve } from './library_ready'
import { _plRestoreLibrary } from './restore'

test('a database that opens late brings its songs, and takes none away that were imported meanwhile', async () => {
  startStatus()
  // Another page holds an older one.
  const old = await openDB(IDB_NAME, 1, {
    upgrade(db) {
      for (const store of ['files', 'meta']) db.createObjectStore(store)
    },
  })
  const file = new File(['x'], 'x.mp3')
  await old.put('files', file, 'stored|1')
  await old.put('meta', [{ key: 'stored|1' }], 'library')

  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const start = _plRestoreLibrary()
  vi.advanceTimersByTime(10_000)
  vi.useRealTimers()
  await start
  _plLibReadyResolve()
  setItems([{ name: 'fresh', size: 1, file }], 0)
  old.close()
  await openDatabase()
  await expect.poll(() => _plItems.map(_plKey)).toEqual(['stored|1', 'fresh|1'])
})
