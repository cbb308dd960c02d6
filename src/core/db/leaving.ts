import { type IDBPDatabase, type IDBPTransaction, unwrap, wrap } from 'idb'

// Safari keeps a page that was left as it is, with its open transactions, and the next page would wait for them for good.
// Closing the database does not end them. What is committed ends by itself.

const open = new Set<IDBTransaction>()
const cut = new WeakSet<IDBTransaction>()
let left = false

function end(tx: IDBTransaction) {
  try {
    wrap(tx).done.catch(() => {}) // nobody hears of a read whose answer has come
    tx.abort()
    cut.add(tx)
  } catch {} // it is committed
}

/** Has the database's transactions end when the page is left. */
export function endWithPage<Schema>(database: IDBPDatabase<Schema>) {
  const db: IDBDatabase = unwrap(database as unknown as IDBPDatabase)
  const { transaction } = db
  db.transaction = (...args: Parameters<typeof transaction>) => {
    const tx = transaction.apply(db, args)
    open.add(tx)
    for (const type of ['complete', 'abort']) tx.addEventListener(type, () => open.delete(tx))
    if (left) queueMicrotask(() => end(tx)) // what others store while the page goes
    return tx
  }
}

/** Whether that has ended the transaction. Answers when the user has come back to the page. */
export async function endedWithPage(tx: unknown) {
  if (!cut.has(unwrap(tx as IDBPTransaction))) return false
  if (left) await new Promise((back) => addEventListener('pageshow', back, { once: true }))
  return true
}

export function startLeaving() {
  addEventListener('pagehide', ({ persisted }) => {
    left = persisted
    if (left) for (const tx of open) end(tx)
  })
  addEventListener('pageshow', () => {
    left = false
  })
}
