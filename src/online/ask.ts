import type { HealthReply } from '../../protocol/health'
import { _accApi } from '../core/server/account'
import { inTime } from '../core/server/in_time'
import { isRecord } from '../core/text'

export interface JsonReply {
  /** The status says success. */
  ok: boolean
  value: unknown
}

/** Asks a server for JSON. Rejects when none comes; with an AbortError when the time was up. */
export const getJson = (url: string, ms: number): Promise<JsonReply> =>
  inTime(ms, async (signal) => {
    const reply = await fetch(url, { cache: 'no-store', signal })
    return { ok: reply.ok, value: await reply.json() }
  })

/** The user waits for most of these answers, with a form that rests meanwhile. */
const SERVICE_MS = 20_000

export interface ServiceReply<T> {
  status: number
  /** Null when it is not JSON: something else has answered. */
  value: Partial<T> | null
}

/** Asks the account service in the user's name; posts when there is a body. Rejects when it cannot be reached. */
export const askService = <T>(path: string, body?: object): Promise<ServiceReply<T>> =>
  inTime(SERVICE_MS, async (signal) => {
    const post = {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    }
    const reply = await _accApi(path, { cache: 'no-store', signal, ...(body && post) })
    const value = await reply.json().then(
      (json: unknown) => (isRecord(json) ? (json as Partial<T>) : {}),
      () => null,
    )
    return { status: reply.status, value }
  })

/** What a server says about itself; null when it is no server of ours, or none that answers in time. */
export async function askHealth(base: string, ms: number): Promise<Partial<HealthReply> | null> {
  if (!base) return null
  const reply = await getJson(`${base}/api/health`, ms).catch(() => null)
  return reply?.ok && isRecord(reply.value) ? (reply.value as Partial<HealthReply>) : null
}
