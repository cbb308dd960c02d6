import type { HealthReply } from '../../protocol/health'
import { isRecord } from '../core/text'

export interface JsonReply {
  /** The status says success. */
  ok: boolean
  value: unknown
}

/** Asks a server for JSON. The time limit counts for all of the reply: a bad line may stop in the middle of it.
 *  Rejects when no JSON comes; with an AbortError when the time was up. */
export async function getJson(url: string, ms: number): Promise<JsonReply> {
  const stop = new AbortController()
  const timer = setTimeout(() => stop.abort(), ms)
  try {
    const reply = await fetch(url, { cache: 'no-store', signal: stop.signal })
    return { ok: reply.ok, value: await reply.json() }
  } finally {
    clearTimeout(timer)
  }
}

/** What a server says about itself; null when it is no server of ours, or none that answers in time. */
export async function askHealth(base: string, ms: number): Promise<Partial<HealthReply> | null> {
  if (!base) return null
  const reply = await getJson(`${base}/api/health`, ms).catch(() => null)
  return reply?.ok && isRecord(reply.value) ? (reply.value as Partial<HealthReply>) : null
}
