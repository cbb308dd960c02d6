import type { LiveModeRequest, RelayStatus, RenderServiceStatus } from '../../protocol/live'
import { _apiBaseSafe } from '../core/server/api_base'
import { ask, serverAt } from '../core/server/ask'
import { _isPrivate } from '../core/server/house'
import { inTime } from '../core/server/in_time'
import { isPlaceholder, LIVE_PORT, RELAY_BASE } from '../settings'

// Where a broadcast goes to and where it can be seen: the service on a computer in the house, and the relay.

/** Nobody waits longer for a machine in the same house, ms. */
const MS = 4000
const CHUNK_MS = 10_000

/** Base of the relay. As long as there is none, it is the page's own server. */
const relay = () => (isPlaceholder(RELAY_BASE) ? _apiBaseSafe() : RELAY_BASE)
/** The relay's viewer page. */
export const relayPage = () => `${relay()}/live/`

const now = () => ({ t: String(Date.now()) })

let asked: ReturnType<typeof readRelay> | undefined
/** How things stand with the relay: one question for all who want to know at the same time. Rejects when it doesn't
 *  say. */
export const askRelay = () =>
  (asked ??= readRelay().finally(() => {
    asked = undefined
  }))

async function readRelay(): Promise<Partial<RelayStatus>> {
  const { ok, status, value } = await ask(serverAt(relay()), 'GET /live/api/relay', { query: now(), ms: MS })
  // Pages of another server hear nothing of the house.
  if (status === 403) return {}
  if (!ok || !value) throw new Error(`HTTP ${status}`)
  return value
}

/** The viewer page of a computer in this house, as a relay names it; "" for anything else. */
export function housePage(address: unknown, port: unknown = LIVE_PORT) {
  const isPort = Number.isInteger(port) && (port as number) > 0 && (port as number) < 65536
  return typeof address === 'string' && _isPrivate(address) && isPort ? `http://${address}:${port}/` : ''
}

/** A broadcast that is younger than this still runs, s. */
const YOUNG = 5
/** Who broadcasts, by what the service says: "phone" a computer, "handset" a phone; nothing for nobody. */
export const sendsNow = ({ mode, hls }: Partial<RenderServiceStatus>) =>
  (hls?.newestAge ?? YOUNG) < YOUNG ? mode : undefined

/** The service at that base, like "http://192.168.1.2:8790". */
export const serviceAt = (base: string) => {
  const channel = serverAt(base)
  return {
    async ping(ms: number) {
      try {
        const { ok, value } = await ask(channel, 'GET /api/ping', { query: now(), ms })
        return ok && value?.zv === 'render'
      } catch {
        return false
      }
    },
    /** Rejects when it doesn't answer. */
    status: async () => (await ask(channel, 'GET /api/status', { query: now(), ms: MS })).value ?? {},
    tvstat: async () => (await ask(channel, 'GET /api/tvstat', { ms: MS })).value ?? {},
    async postMode(body: LiveModeRequest) {
      try {
        return (await ask(channel, 'POST /api/mode', { body, ms: MS })).value?.ok === true
      } catch {
        return false
      }
    },
    /** Sent as the page goes away, which it outlives; as plain text, since nobody would wait for a question before it. */
    leave() {
      const body = JSON.stringify({ mode: 'canvas' } satisfies LiveModeRequest)
      fetch(`${base}/api/mode`, { method: 'POST', body, keepalive: true }).catch(() => {})
    },
    /** A chunk of the recording. `reset`: it begins a new one. Returns the status, 0 without an answer. */
    async ingest(chunk: Blob, reset = false) {
      const headers = { 'Content-Type': 'application/octet-stream' }
      try {
        const options: RequestInit = { method: 'POST', headers, body: chunk, cache: 'no-store' }
        return await inTime(CHUNK_MS, async (signal) => {
          const reply = await fetch(`${base}/ingest${reset ? '?reset=1' : ''}`, { ...options, signal })
          await reply.arrayBuffer()
          return reply.status
        })
      } catch {
        return 0
      }
    },
  }
}
export type Service = ReturnType<typeof serviceAt>
