import { deleteDB, openDB } from 'idb'
import { expect, test, vi } from 'vitest'
import { _idb, _idbReq, databaseLost, idbDel, idbGet, idbPut, openDatabase } from './db'
import { startLeaving } from './leaving'
import { IDB_NAME } from './schema'

test('an older database gains its new store and keeps its songs', async () => {
  _idb?.close()
  await deleteDB(IDB_NAME)
  const old = await openDB(IDB_NAME, 1, {
    upgrade: (db) => void ['files', 'meta'].map((name) => db.createObjectStore(name)),
  })
  await old.put('files', 'bytes', 'a|1')
  old.close()
  await openDatabase()
  expect(await idbGet('files', 'a|1')).toBe('bytes')
  await idbPut('spec', 'a|1', 'table')
  await idbDel('spec', ['a|1', 'missing'])
  expect(await idbGet('spec', 'a|1')).toBeUndefined()
})

test('a write counts as stored only when its transaction has completed', async () => {
  await openDatabase()
  const write = _idbReq('meta', 'readwrite', async (store) => {
    await store.put('value', 'key')
    store.transaction.abort() // as a full disk does after the request has succeeded
  })
  await expect(write).rejects.toThrow()
  expect(await idbGet('meta', 'key')).toBeUndefined()
})

test('work that fails stores none of what it had begun', async () => {
  await openDatabase()
  const write = _idbReq('meta', 'readwrite', (store) => {
    store.put('half', 'half').catch(() => {})
    throw new Error('broken')
  })
  await expect(write).rejects.toThrow('broken')
  expect(await idbGet('meta', 'half')).toBeUndefined()
})

test('a connection that the browser has closed is opened again', async () => {
  const db = await openDatabase()
  db.close()
  await Promise.all([idbPut('meta', 'a', 1), idbPut('meta', 'b', 2)])
  expect([await idbGet('meta', 'a'), await idbGet('meta', 'b')]).toEqual([1, 2])
})

test('the page notices when the browser deletes its storage, though that ends a new connection too', async () => {
  const old = await openDatabase()
  old.close()
  await deleteDB(IDB_NAME)
  const lost = new Promise((resolve) => databaseLost.on(resolve))
  vi.spyOn(indexedDB, 'open').mockImplementationOnce(() => {
    throw new DOMException('The connection was closed.', 'AbortError')
  })
  old.dispatchEvent(new Event('close'))
  await lost
})

test('a page that is left holds nobody up; its work is done when the user comes back', async () => {
  startLeaving()
  await openDatabase()
  let here = true
  const go = (type: string) => dispatchEvent(new PageTransitionEvent(type, { persisted: true }))
  const work = _idbReq('meta', 'readwrite', async (store) => {
    while (here) await store.get('x')
    await store.put('done', 'work')
  })
  go('pagehide')
  const next = await openDB(IDB_NAME)
  await next.put('meta', 'next', 'page')
  next.close()
  here = false
  go('pageshow')
  await work
  expect([await idbGet('meta', 'page'), await idbGet('meta', 'work')]).toEqual(['next', 'done'])
})
