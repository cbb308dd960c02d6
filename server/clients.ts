import type { DiagnosticsUpload, HeartbeatBody, RunLogReport } from '../protocol/client'
import { Refusal, type Routes, readJson, textOf } from './http'
import type { Owner } from './owner'
import type { Store } from './store'

const MOST_REPORTS = 500

/** What pages tell of their troubles, kept for the owner. */
export function clientRoutes(store: Store, owner: Owner): Routes {
  let wantDiag = 0

  function keep(cid: unknown, kind: 'errors' | 'log' | 'diag', doc: unknown) {
    const id = textOf(cid).slice(0, 100)
    if (!id) return
    store.atomic(() => {
      store.run(
        'insert or replace into reports values (?, ?, ?, ?)',
        id,
        kind,
        Date.now(),
        JSON.stringify(doc),
      )
      store.run(
        `delete from reports where at <= (select at from reports order by at desc limit 1 offset ${MOST_REPORTS})`,
      )
    })
  }

  return {
    'POST /api/client/param': async (call) => {
      const body = await readJson<HeartbeatBody & RunLogReport>(call)
      if (body.prevSession === true) keep(body.cid, 'log', body)
      else if (Array.isArray(body.errors) && body.errors.length) keep(body.cid, 'errors', body)
      return { ok: true, wantDiag }
    },
    'POST /api/client/diag': async (call) => {
      const body = await readJson<DiagnosticsUpload>(call)
      keep(body.cid, 'diag', body)
      return { ok: true }
    },
    /** Asks every page for a snapshot; it comes with the next heartbeats. */
    'POST /panel/diag-request': (call) => {
      owner.check(call)
      wantDiag = Date.now()
      return { ok: true }
    },
    'GET /panel/client-diag': (call) => {
      owner.check(call)
      const row = store.get<{ doc: string }>(
        "select doc from reports where cid = ? and kind = 'diag'",
        call.query.get('cid') ?? '',
      )
      if (!row) throw new Refusal(404, '这个客户端还没有上报诊断')
      return { ok: true, diag: JSON.parse(row.doc).diag }
    },
  }
}
