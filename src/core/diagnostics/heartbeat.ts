import type { ClientErrorEntry, HeartbeatBody } from '../../../protocol/client'
import { _zvCid } from '../client_id'
import { awake, every } from '../every'
import { hooks } from '../hooks'
import { _jankN, _jankWorst } from '../runlog/jank'
import { _runLog, _runLogBase, _runLogTail } from '../runlog/runlog'
import { ask, serverAt } from '../server/ask'
import { snapshot } from './snapshot'

declare module '../hooks' {
  interface Hooks {
    /** What is played now, and where the spectrum comes from. */
    reportPlaying(): Pick<HeartbeatBody, 'playing' | 'song' | 'spec'>
  }
}

const BEAT_MS = 10_000
const FIRST_MS = 2500
/** Nobody sees the page, and nothing plays: just often enough to count as present. */
const REST_MS = 25_000
/** Beats that a stuck server never answers would take up all of the browser's connections to it, which the songs need. */
const PATIENCE_MS = 2 * BEAT_MS
const QUEUE = 40
const PER_BEAT = 20

/** Script errors that the server has not confirmed, oldest first. */
let errors: ClientErrorEntry[] = []
/** The operators' request that was answered last. */
let answered = 0
/** An operator looks at the players just now: beats come twice as often. */
let isWatched = false

export function _panelReportError(msg: unknown, src: unknown) {
  const entry = { at: Date.now(), msg: String(msg).slice(0, 400), src: String(src).slice(0, 200) }
  errors = [...errors, entry].slice(-QUEUE)
  _runLog('jserr', `${entry.msg.slice(0, 120)} @${entry.src.slice(0, 60)}`)
}

export function startHeartbeat() {
  addEventListener('error', (e) => {
    if (e.message) _panelReportError(e.message, `${e.filename ?? ''}:${e.lineno ?? ''}`)
  })
  addEventListener('unhandledrejection', ({ reason }) =>
    _panelReportError(reason?.message || reason || 'unhandledrejection', 'promise'),
  )
  let half = 0
  const beat = () => {
    if (++half % 2 === 0 || isWatched) void _panelBeat()
  }
  every(BEAT_MS / 2, beat, awake)
  every(REST_MS, _panelBeat, () => !awake())
  setTimeout(_panelBeat, FIRST_MS)
}

const server = () => serverAt(_runLogBase())

/** Tells the server that this page lives. Whatever fails goes with the next beat. */
export async function _panelBeat() {
  const sent = errors.slice(0, PER_BEAT)
  const body: HeartbeatBody = {
    cid: _zvCid(),
    ver: VERSION,
    ua: navigator.userAgent,
    playing: false,
    song: '',
    spec: '',
    ...hooks.reportPlaying?.(),
    errors: sent,
    runLog: _runLogTail(25),
    jankWorst: _jankWorst,
    jankN: _jankN,
  }
  try {
    const { value } = await ask(server(), 'POST /api/client/param', { body, ms: PATIENCE_MS })
    isWatched = value?.watched === true
    if (!value) return // whoever that was, it has read nothing
    // By identity: another beat may have been confirmed meanwhile, and a full queue may have dropped some.
    errors = errors.filter((entry) => !sent.includes(entry))
    const request = value.wantDiag ?? 0
    if (request > answered) await _panelSendDiag(request)
  } catch {
    // No network: the same errors go again.
    isWatched = false
  }
}

async function _panelSendDiag(request: number) {
  const body = { cid: _zvCid(), ver: VERSION, diag: snapshot() }
  const before = answered
  answered = request // the next beat may come before this is through
  try {
    await ask(server(), 'POST /api/client/diag', { body, ms: PATIENCE_MS })
  } catch (error) {
    answered = before
    throw error
  }
}
