import type { OnlineItem as Row } from '../../protocol/library'
import { _accLoggedIn } from '../core/server/account'
import { storedJson } from '../core/store'
import { isRecord } from '../core/text'
import { _plOnlineList, type OnlineItem } from './online_list'
import { _libById, LIB_ACTIVE, LIBS } from './registry'

// The songs of every registered library, also of those that are not connected now: likes and recent plays may name
// songs that only a library has.

export interface CloudRow extends OnlineItem {
  /** The library whose list it comes from. */
  _lib: string
}

/** All of them by song key; null until somebody asks. */
let _plCloudMapCache: Map<string, CloudRow> | null = null

/** A library's list, the libraries or the login are different. */
export function _plCloudMapDrop() {
  _plCloudMapCache = null
}

export function _plCloudRowMap(): ReadonlyMap<string, CloudRow> {
  if (_plCloudMapCache) return _plCloudMapCache
  const map = new Map<string, CloudRow>()
  // The first library that has a song keeps it.
  const add = (rows: readonly unknown[], lib: string) => {
    for (const row of rows) {
      if (!isRecord(row) || !row.name) continue
      const name = String(row.name)
      const size = Number(row.size) || 0
      const fkey = `${name}|${size}`
      if (!map.has(fkey))
        map.set(fkey, { ...(row as unknown as Row), id: String(row.id ?? ''), name, size, fkey, _lib: lib })
    }
  }
  const active = _libById(LIB_ACTIVE)
  if (active) add(_plOnlineList, active.id)
  for (const { id, official } of LIBS) {
    if ((id === active?.id && _plOnlineList.length) || (official && !_accLoggedIn())) continue
    add(storedJson<unknown[]>(`zv_online_list_v1:${id}`, [], Array.isArray), id)
  }
  _plCloudMapCache = map
  return map
}
