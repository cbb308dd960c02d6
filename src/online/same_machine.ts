import { inDesktopShell } from '../core/platform/platform'
import { _onlineBaseClean } from '../core/server/address'
import { ask, serverAt } from '../core/server/ask'
import { isRecord } from '../core/text'
import { DESKTOP_SERVER_PORT } from '../settings'
import { askHealth } from './health'
import { storedRows } from './rows'

// A user's own library often runs on the very machine that shows the page, while its address leads through a slow
// tunnel. There its songs are fetched without the detour.

/** What counts here of an entry of the registry. */
interface Library {
  id: string
  url: string
  official: boolean
}

const PATIENCE_MS = 1500
const SAMPLE = 60

/** Addresses on this machine by library id; empty while it is not known, or when the library is elsewhere. */
const direct = new Map<string, string>()
export const _LIB_DIRECT: ReadonlyMap<string, string> = direct
/** One search for each library in the page's life. */
const _LIB_DP = new Map<string, Promise<void>>()

/** The page comes from the machine that shows it. Any other would look for servers on its visitors' machines. */
export const isOwnMachine = () =>
  inDesktopShell || location.protocol === 'file:' || /^(localhost|127\.0\.0\.1)$/.test(location.hostname)

/** Looks for the library on this machine; null when there is nothing to look for. The promise never rejects. */
export function _libDirectProbe(lib: Library | null): Promise<void> | null {
  if (!lib?.url || lib.official) return null
  const running = _LIB_DP.get(lib.id)
  if (running || !isOwnMachine()) return running ?? null
  const probe = look(lib).catch(() => {})
  _LIB_DP.set(lib.id, probe)
  return probe
}

async function look({ id, url }: Library) {
  const base = `http://127.0.0.1:${new URL(url).port || DESKTOP_SERVER_PORT}`
  const health = await askHealth(base, PATIENCE_MS)
  if (health?.service !== 'zelvori-audio') return
  if (_onlineBaseClean(health.mediaBase) === url || (await hasSameSongs(base, id))) direct.set(id, base)
}

async function hasSameSongs(base: string, lib: string) {
  const ids = new Set(
    storedRows(lib)
      .slice(0, SAMPLE)
      .map(({ id }) => id),
  )
  if (!ids.size) return false
  const { value } = await ask(serverAt(base), 'GET /api/online/list', { ms: PATIENCE_MS })
  const items: unknown = value?.items
  return Array.isArray(items) && items.some((item) => isRecord(item) && ids.has(String(item.id)))
}

/** Waits until it is known whether the library is on this machine, but no longer than that. */
export async function _libDirectWait(lib: Library | null, ms: number) {
  const probe = _libDirectProbe(lib)
  if (lib && probe && !direct.get(lib.id))
    await Promise.race([probe, new Promise((done) => setTimeout(done, ms))])
}
