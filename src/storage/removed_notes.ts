import { keep } from '../core/db/kept'
import { storedJson } from '../core/store'

// Songs that were removed from the list, until nothing of them is stored any more. Should the page close first, the
// next start goes on. Other tabs read them too: they drop the songs.

export const REMOVED = 'zv_songs_removed'

export const removedSongs = () => storedJson<string[]>(REMOVED, [], Array.isArray)
export const noteRemoved = (keys: readonly string[]) =>
  keep(REMOVED, [...new Set([...removedSongs(), ...keys])])

/** These are gone completely, or songs of the list again: nothing of them is to be deleted any more. */
export function keepSongs(keys: readonly string[]) {
  const before = removedSongs()
  if (!before.length) return
  const kept = new Set(keys)
  const rest = before.filter((key) => !kept.has(key))
  if (rest.length < before.length) keep(REMOVED, rest)
}
