import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startServer } from '../test/instance'
import type { Accounts } from './accounts'
import type { Call } from './http'
import { createMarket, marketRoutes } from './market'
import { openStore } from './store'

test('only approved items leave the market, a pack under its own name', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'qiravo-market-'))
  const store = await openStore(dir)
  if (!store) throw new Error('in use')
  onTestFinished(() => {
    store.close()
    rmSync(dir, { recursive: true })
  })
  const market = createMarket(store)
  const routes = marketRoutes(market, { mustUser: () => ({ id: 1, name: '甲' }) } as unknown as Accounts)
  const get = (path: 'list' | 'mod', query: string) =>
    routes[`GET /api/skins/${path}`]?.({ query: new URLSearchParams(query) } as Call)

  const item = { kind: 'milk', name: '合集', author: '乙', doc: { config: { presets: { a: {} } } } } as const
  const waiting = market.add(item)
  const id = market.add(item, 'approved')
  market.add({ ...item, kind: 'bg' }, 'approved')
  expect(get('list', 'kind=milk')).toMatchObject({
    ok: true,
    data: [{ id, name: '合集', author: '乙', size: 31 }],
  })
  expect(get('mod', `id=${id}`)).toEqual({ ok: true, mod: item.doc, pack: { name: '合集' } })
  expect(() => get('mod', `id=${waiting}`)).toThrow('可能已下架')
})

test('strangers do not see the market', async () => {
  const { ask } = await startServer()
  for (const path of ['list?kind=milk', 'mod?id=1'])
    expect(await ask(`/api/skins/${path}`)).toMatchObject({ status: 401, value: { ok: false } })
})
