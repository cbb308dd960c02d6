import { databaseLost } from '../../core/db/db'
import { whenLoaded } from '../../core/page_life'
import { _isIOS } from '../../core/platform/platform'
import { _runLog, _runLogMirror } from '../../core/runlog/runlog'
import { setStatus } from '../../core/status/status'
import type { PrecacheMessage } from '../../storage/stream_messages'

/** Registers the service worker where the browser allows one, and leaves its state in the log: whether songs can
 *  stream through it is the first question about every fault on a phone. */
export function startWorkerHook() {
  const workers = navigator.serviceWorker as ServiceWorkerContainer | undefined
  const { protocol, hostname } = location
  if (!workers || !(protocol === 'https:' || /^(localhost|127\.0\.0\.1)$/.test(hostname))) return
  whenLoaded(() => {
    // At the first visit there is no older version to take over from.
    const say = () => setStatus('⬤ 已接管新版缓存（本次不再自动刷新）')
    if (workers.controller) workers.addEventListener('controllerchange', say, { once: true })
    const register = () => workers.register(`sw.js?v=${VERSION}`)
    register().catch(() => {})
    probe(workers)
    // The copy of the player for starts without a network went with the songs.
    databaseLost.on(async () => {
      await register().catch(() => {})
      ;(await workers.ready).active?.postMessage({ type: 'precache' } satisfies PrecacheMessage)
    })
  })
}

function probe(workers: ServiceWorkerContainer) {
  const control = () => (workers.controller ? 1 : 0)
  const log = (detail: string) => {
    _runLog('sw', detail.slice(0, 170))
    _runLogMirror()
  }
  const { protocol, hostname } = location
  const ua = navigator.userAgent.slice(0, 40)
  log(`has=1 ctl=${control()} proto=${protocol} host=${hostname} ios=${_isIOS ? 1 : 0} ua=${ua}`)
  const list = async () => {
    const all = await workers.getRegistrations().catch(() => [])
    const one = (r: ServiceWorkerRegistration) =>
      `${r.scope || '?'}/act=${r.active?.state ?? '-'}/inst=${r.installing?.state ?? '-'}/wait=${r.waiting?.state ?? '-'}`
    log(`regs=${all.map(one).join(' ') || 'none'} ctl=${control()}`)
  }
  void list()
  setTimeout(list, 5000)
  setTimeout(list, 20_000)
  workers.addEventListener('controllerchange', () => log('controllerchange'))
}
