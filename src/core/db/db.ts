import { type IDBPDatabase, type IDBPObjectStore, type IDBPTransaction, openDB } from 'idb'
import { event } from '../events'
import { store, stored } from '../store'
import { endedWithPage, endWithPage } from './leaving'
import { IDB_NAME, IDB_VER, type Schema, STORES, type StoreName } from './schema'

type Database = IDBPDatabase<Schema>
export type Store<Mode extends IDBTransactionMode> = IDBPObjectStore<Schema, [StoreName], StoreName, Mode>

/** The open connection; null before the library's restore has opened it, and where the browser refuses one. */
export let _idb: Database | null = null

let settle: { resolve(db: Database): void; reject(error: unknown): void }
/** Settles with the first opening. Early code that needs the database waits for it. */
export const _idbReady = new Promise<Database>((resolve, reject) => {
  settle = { resolve, reject }
})
_idbReady.catch(() => {})

/** The browser has deleted the database while the page was open, and there is a new, empty one. The value tells
 *  whether the user has done that: else the disk had run full. */
export const databaseLost = event<boolean>('databaseLost')
/** It was deleted since the last visit. */
export let lostBefore = false

const MARK = 'mark'
/** The database of whose songs the user knows: he was told of those that went with others. */
const MARK_HERE = 'zv_db_mark'
/** Of the database that the page works with. Each has its own, made with it. */
let mark = ''

/** The user knows what is in the database that is open now. */
export const databaseKnown = () => stored(MARK_HERE) === mark || store(MARK_HERE, mark)

/** Whether this is still the same database. */
async function compare(db: Database) {
  const found = await db.get('meta', MARK)
  const here = stored(MARK_HERE)
  const before = mark || here
  const isFirst = !mark
  mark = typeof found === 'string' ? found : crypto.getRandomValues(new Uint32Array(3)).join('-')
  // A full disk may refuse even this.
  if (mark !== found) await db.put('meta', mark, MARK).catch(() => {})
  if (!before || before === mark) databaseKnown()
  else if (isFirst) lostBefore = true
  else databaseLost(!here)
}

const idbOpen = (): Promise<Database> =>
  openDB<Schema>(IDB_NAME, IDB_VER, {
    upgrade(db) {
      for (const store of STORES) if (!db.objectStoreNames.contains(store)) db.createObjectStore(store)
    },
    // A newer page in another tab must not wait for this one.
    blocking: (_old, _new, opened) => (opened.target as IDBDatabase).close(),
    // The browser ends connections when it deletes what the site has stored, also one that is opened while it does. Songs
    // would be missed only when played.
    terminated: () =>
      void openDatabase()
        .catch(openDatabase)
        .catch(() => {}),
  })

let opening: Promise<Database> | null = null

/** Opens the page's connection. Whoever asks meanwhile gets the same one; a later call replaces it with a fresh one. */
export function openDatabase(): Promise<Database> {
  opening ??= open().finally(() => {
    opening = null
  })
  return opening
}

async function open(): Promise<Database> {
  try {
    _idb = await idbOpen()
    endWithPage(_idb)
    await compare(_idb).catch(() => {})
    settle.resolve(_idb)
    return _idb
  } catch (error) {
    settle.reject(error)
    throw error
  }
}

/** One transaction on one store, or on several: `run` gets the first, and finds the others in its transaction. Resolves when
 *  everything is safely stored, rejects when any of it is not. */
export async function _idbReq<T, Mode extends 'readonly' | 'readwrite'>(
  stores: StoreName | [StoreName, ...StoreName[]],
  mode: Mode,
  run: (store: Store<Mode>) => Promise<T> | T,
  options?: IDBTransactionOptions,
): Promise<T> {
  if (!_idb) throw new Error('本机数据库打不开')
  const names = [stores].flat() as [StoreName]
  let tx: IDBPTransaction<Schema, [StoreName], Mode>
  try {
    tx = _idb.transaction(names, mode, options)
  } catch (error) {
    // Browsers close the connections of pages that sleep, iPhones first of all.
    if ((error as Error).name !== 'InvalidStateError') throw error
    tx = (await openDatabase()).transaction(names, mode, options)
  }
  // A request succeeds before its transaction does: a full disk may still undo it.
  const work = (async () => run(tx.objectStore(names[0]) as unknown as Store<Mode>))()
  // All or nothing: what a failing piece of work has already asked for is taken back.
  work.catch(() => {
    try {
      tx.abort()
    } catch {
      // It has ended by itself.
    }
  })
  try {
    const [result] = await Promise.all([work, tx.done])
    return result
  } catch (error) {
    if (!(await endedWithPage(tx))) throw error
    return _idbReq(stores, mode, run, options)
  }
}

export const idbGet = <T = unknown>(store: StoreName, key: string): Promise<T | undefined> =>
  _idbReq(store, 'readonly', (s) => s.get(key)) as Promise<T | undefined>

export const idbPut = (store: StoreName, key: string, value: unknown): Promise<void> =>
  idbPutAll(store, [[key, value]])

/** Stores several values, all or none. */
export const idbPutAll = (
  store: StoreName,
  entries: readonly (readonly [key: string, value: unknown])[],
): Promise<void> =>
  _idbReq(store, 'readwrite', async (s) => {
    const puts = entries.map(([key, value]) => s.put(value, key))
    // Else the transaction would end, and others begin, only when a busy page has heard of it.
    s.transaction.commit()
    await Promise.all(puts)
  })

export const idbDelete = (store: StoreName, key: string): Promise<void> =>
  _idbReq(store, 'readwrite', (s) => s.delete(key))

/** Deletes several keys, all or none. */
export const idbDel = (store: StoreName, keys: readonly string[]): Promise<void> =>
  _idbReq(store, 'readwrite', async (s) => {
    await Promise.all(keys.map((key) => s.delete(key)))
  })

/** All keys that begin with the prefix. */
export const keysFrom = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

/** The keys of a store in order; with a prefix, only those that begin with it. */
export const idbKeys = (store: StoreName, prefix = ''): Promise<string[]> =>
  _idbReq(store, 'readonly', (s) => s.getAllKeys(keysFrom(prefix)))

/** Keys and values whose keys begin with the prefix. */
export const idbEntries = <T = unknown>(store: StoreName, prefix: string): Promise<[string, T][]> =>
  _idbReq(store, 'readonly', async (s) => {
    const range = keysFrom(prefix)
    const [keys, values] = await Promise.all([s.getAllKeys(range), s.getAll(range)])
    return keys.map((key, i) => [key, values[i] as T])
  })
