import type { HealthReply } from '../../../protocol/health'
import { _runLog, _runLogBase } from '../runlog/runlog'
import { ask, serverAt } from '../server/ask'
import { storeJson } from '../store'

interface RuntimeEvent {
  type: string
  detail: string
  at: number
}

const MOST = 80

/** Notable events of this run, for whoever looks into a fault. */
export const _runtimeDiag = {
  events: [] as RuntimeEvent[],
  lastError: '',
  lastRecovery: '',
  /** The server's version, from its last health answer. */
  serviceVersion: '',
}

function _diagEvent(type: string, detail: unknown) {
  _runtimeDiag.events = [..._runtimeDiag.events, { type, detail: String(detail), at: Date.now() }].slice(
    -MOST,
  )
  storeJson('zv_runtime_diag', _runtimeDiag)
}

export function _diagError(detail: string) {
  _runtimeDiag.lastError = detail
  _diagEvent('error', detail)
  _runLog('error', detail)
}

/** Asks the server how it is. Null when it does not answer. */
export async function _runtimeHealth(): Promise<Partial<HealthReply> | null> {
  try {
    const { ok, status, value } = await ask(serverAt(_runLogBase()), 'GET /api/health')
    const health = ok ? value : null
    _runtimeDiag.serviceVersion = health?.version ?? ''
    _diagEvent('health', health ? JSON.stringify(health) : `http ${status}`)
    return health
  } catch (error) {
    _diagError(`health: ${error instanceof Error ? error.message : error}`)
    return null
  }
}
