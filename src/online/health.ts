import type { HealthReply } from '../../protocol/health'
import { ask, serverAt } from '../core/server/ask'

/** What a server says about itself; null when it is no server of ours, or none that answers in time. */
export async function askHealth(base: string, ms: number): Promise<Partial<HealthReply> | null> {
  if (!base) return null
  const reply = await ask(serverAt(base), 'GET /api/health', { ms }).catch(() => null)
  return reply?.ok ? reply.value : null
}
