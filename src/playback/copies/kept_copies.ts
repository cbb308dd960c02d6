import { storedJson, storeJson } from '../../core/store'

// Copies of songs that are to be deleted once they no longer play. Should the page close first, the next start does it.

const KEY = 'zv_cache_drop'

export const toDelete = () => storedJson<string[]>(KEY, [], Array.isArray)
export const deleteLater = (key: string) => void storeJson(KEY, [...toDelete(), key])

/** Takes back a deletion that waits for the song to end; false when none does. */
export function keepCopy(key: string): boolean {
  const keys = toDelete()
  if (!keys.includes(key)) return false
  storeJson(
    KEY,
    keys.filter((other) => other !== key),
  )
  return true
}
