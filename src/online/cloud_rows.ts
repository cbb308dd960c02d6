import { _accKnown } from '../core/server/account'
import { LIB_ACTIVE, LIBS } from './registry'
import { type OnlineItem, storedRows } from './rows'

// The songs of the library that is being browsed, and of every other registered one, also of those that are not
// connected now: likes and recent plays may name songs that only a library has.

/** Songs of the library that is being browsed, in its order. */
export let _plOnlineList: readonly OnlineItem[] = []
export function setOnlineList(rows: readonly OnlineItem[]) {
  _plOnlineList = rows
  _plCloudMapDrop()
}

/** All of them by song key; null until somebody asks. */
let _plCloudMapCache: Map<string, OnlineItem> | null = null

/** A library's list, the libraries or the login are different. */
export function _plCloudMapDrop() {
  _plCloudMapCache = null
}

export function _plCloudRowMap(): ReadonlyMap<string, OnlineItem> {
  if (_plCloudMapCache) return _plCloudMapCache
  const map = new Map<string, OnlineItem>()
  // The first library that has a song keeps it.
  const add = (rows: readonly OnlineItem[]) => {
    for (const row of rows) if (!map.has(row.fkey)) map.set(row.fkey, row)
  }
  add(_plOnlineList)
  for (const { id, official } of LIBS) {
    if ((id === LIB_ACTIVE && _plOnlineList.length) || (official && !_accKnown())) continue
    add(storedRows(id))
  }
  _plCloudMapCache = map
  return map
}
