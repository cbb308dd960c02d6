import type { RunLogEntry, RunLogReport } from '../../../protocol/client'
import { _zvCid } from '../client_id'
import { setFaultSink } from '../events'
import { pageHidden, pageLeft, pageShown } from '../page_life'
import { API_BASE } from '../server/api_base'
import { storedJson, storeJson } from '../store'

// The page's black box. Entries go into a ring in memory; its tail is mirrored to storage, so that after a page
// was killed or froze the next start still finds its last steps and sends them to the server.
//
//   _runLog ──► ring ──(1.5 s later, or at once before a risky step)──► storage ──(next start)──► server
//                 └─────────────(page hidden or left: beacon)──────────────────────────────────────► server

const KEY = 'zv_runlog'
const RING = { most: 260, keep: 200, stored: 160 }
const MIRROR_MS = 1500
const SHIP_MS = 1600

let ring: RunLogEntry[] = []
let mirrorTimer = 0
/** What the run before this one left behind, until it is sent. */
let previous: RunLogEntry[] = []

const cut = (value: unknown, length: number) => String(value ?? '').slice(0, length)

/** Records one step. Never throws. */
export function _runLog(kind: string, detail: unknown = '') {
  try {
    ring.push({ t: Date.now(), up: Math.round(performance.now()), k: cut(kind, 20), d: cut(detail, 180) })
    if (ring.length > RING.most) ring = ring.slice(-RING.keep)
    // Later entries do not move the mirror, so a busy page is stored all the same.
    mirrorTimer ||= window.setTimeout(_runLogMirror, MIRROR_MS)
  } catch {
    // A detail that cannot be read as text is not worth a fault.
  }
}

/** Stores the tail at once. Call it after logging a step that may be the page's last. */
export function _runLogMirror() {
  clearTimeout(mirrorTimer)
  mirrorTimer = 0
  storeJson(KEY, ring.slice(-RING.stored))
}

export const _runLogTail = (count = 40) => ring.slice(-count)

export const _runLogBase = () => API_BASE || location.origin

/** Sends the tail of this run. */
function _runLogBeacon(tag = 'hide') {
  if (ring.length) send(ring.slice(-RING.stored), tag)
}

/** The browser refuses beacons beyond 64 KiB under way, and a log in Chinese easily is. `whole` sends all of it as
 *  an ordinary request then; a page that is closing sends the newest half, and so on. */
function send(entries: RunLogEntry[], tag: string, whole = false) {
  const url = `${_runLogBase()}/api/client/param`
  const report: RunLogReport = {
    cid: _zvCid(),
    ver: VERSION,
    ua: navigator.userAgent,
    prevSession: true,
    prevLog: entries,
    tag,
  }
  const type = 'application/json'
  const body = new Blob([JSON.stringify(report)], { type })
  try {
    if (navigator.sendBeacon?.(url, body)) return
  } catch {
    // Some web views have the function and refuse every call.
  }
  const post = (keepalive: boolean) =>
    fetch(url, { method: 'POST', body, headers: { 'content-type': type }, cache: 'no-store', keepalive })
  if (whole) void post(false).catch(() => {})
  else if (!navigator.sendBeacon) void post(true).catch(() => {})
  else if (entries.length > 1) send(entries.slice(-Math.ceil(entries.length / 2)), tag)
}

export function startRunLog() {
  previous = storedJson<RunLogEntry[]>(KEY, [], Array.isArray)
  storeJson(KEY, [])

  // From here on, whatever guarded code catches is found in the log.
  setFaultSink((where, error) => {
    console.error(where, error)
    _runLog('error', `${where}: ${error instanceof Error ? error.message : error}`)
  })

  pageShown.on(() => _runLog('vis', 'visible'))
  pageHidden.on(() => {
    _runLog('vis', 'hidden')
    _runLogMirror()
    _runLogBeacon('hidden')
  })
  pageLeft.on(() => {
    _runLogMirror()
    _runLogBeacon('pagehide')
  })
  setTimeout(shipPrevious, SHIP_MS)
}

function shipPrevious() {
  _runLog('boot', `ver=${VERSION} host=${location.host}`)
  if (previous.length) {
    const jank = previous.some((entry) => entry?.k === 'jank')
    _runLog('start', `prev session log=${previous.length} jank=${jank}`)
    send(previous.slice(-RING.stored), 'reopen', true)
  }
  previous = []
}
