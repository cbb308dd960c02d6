import type { LibDeviceRow } from '../protocol/panel'
import { clientAddress } from './address'
import { heaviest } from './busiest'
import type { Call } from './http'
import type { Store } from './store'

const MOST = 300
/** A song is fetched in hundreds of pieces: they are counted in memory and stored now and then, ms. */
const STORE = 60_000
const KEY = 'devices'

export type Visitors = ReturnType<typeof createVisitors>

/** The devices that have fetched the list or songs. */
export function createVisitors(store: Store) {
  const keyOf = ({ name, ip, ua }: Pick<LibDeviceRow, 'name' | 'ip' | 'ua'>) => JSON.stringify([name, ip, ua])
  const kept: LibDeviceRow[] = JSON.parse(store.setting(KEY) ?? '[]')
  const devices = new Map(kept.map((row) => [keyOf(row), row]))
  let changed = false

  function save() {
    if (!changed) return
    try {
      store.set(KEY, JSON.stringify([...devices.values()]))
      changed = false
    } catch {
      // A full disk: the next time.
    }
  }
  setInterval(save, STORE).unref()

  return {
    save,
    saw({ req, query }: Call) {
      const who = {
        name: (query.get('acc') ?? '').slice(0, 100),
        ip: clientAddress(req).replace('loopback', '本机'),
        ua: (req.headers['user-agent'] ?? '').slice(0, 300),
      }
      const key = keyOf(who)
      const now = Math.floor(Date.now() / 1000)
      const row = devices.get(key) ?? { ...who, first: now, last: now, hits: 0 }
      row.last = now
      row.hits++
      // The latest comes last, so of an address the first to go is who has not been seen for the longest time.
      devices.delete(key)
      devices.set(key, row)
      if (devices.size > MOST) devices.delete(keyOf(heaviest(devices.values(), ({ ip }) => ip)))
      changed = true
    },
    /** The latest first. */
    rows: () => [...devices.values()].reverse(),
  }
}
