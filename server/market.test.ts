import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ReviewItem } from '../protocol/market'
import { login, startServer } from '../test/instance'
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
  const routes = marketRoutes(market, { mustUser: () => ({ id: 1, name: '甲' }) } as unknown as Accounts, {
    guard: (routes) => routes,
  })
  const list = (query: string) =>
    routes['GET /api/skins/list']?.({ query: new URLSearchParams(query) } as Call)
  const mod = (id: string) => JSON.parse(String(market.download(id) ?? null))

  const item = { kind: 'milk', name: '合集', author: '乙', doc: { config: { presets: { a: {} } } } } as const
  const waiting = market.add(item)
  const id = market.add(item, 'approved')
  market.add({ ...item, kind: 'bg' }, 'approved')
  expect(list('kind=milk')).toMatchObject({
    ok: true,
    data: [{ id, name: '合集', author: '乙', size: 31 }],
  })
  for (let i = 0; i < 2; i++) expect(mod(id)).toEqual({ ok: true, mod: item.doc, pack: { name: '合集' } })
  const single = market.add({ ...item, doc: { config: { presets: [] } } }, 'approved')
  expect(mod(single)).toEqual({ ok: true, mod: { config: { presets: [] } } })
  expect(mod(waiting)).toBeNull()
  market.judge(id, 'rejected', '')
  expect(mod(id)).toBeNull()
})

test('strangers do not see the market', async () => {
  const { ask } = await startServer()
  for (const path of ['list?kind=milk', 'mod?id=1'])
    expect(await ask(`/api/skins/${path}`)).toMatchObject({ status: 401, value: { ok: false } })
})

test('an upload belongs to its account, and waits for the owner', async () => {
  const { ask, base } = await startServer()
  const register = async (name: string) =>
    login((await ask<{ token: string }>('/api/account/register', { name, password: '123456' })).value.token)
  const [maker, other] = [await register('南屿的小站'), await register('十七号')]
  const mine = async () =>
    (await ask<{ user: { skinUsed: number; skinCount: number } }>('/api/account/me', undefined, maker)).value
      .user
  const upload = (doc: object, kind = 'bg', who: RequestInit = maker) =>
    ask<{ id: string; error: string }>(`/api/skins/upload?kind=${kind}`, doc, who)
  const market = async () =>
    (await ask<{ data: object[] }>('/api/skins/list?kind=bg', undefined, other)).value.data
  const judge = (id: string, action: string, reason = '') => ask('/api/skins/review', { id, action, reason })

  const doc = { mod: 'qz-dj', type: 'skin', name: '<b>潮汐</b>', author: '别人', config: { stars: false } }
  expect(await upload(doc, 'bg', {})).toMatchObject({ status: 401 })
  expect(await upload(doc, 'spec')).toMatchObject({ status: 400 })
  const { id } = (await upload(doc)).value
  expect(await market()).toEqual([])
  expect(await mine()).toMatchObject({
    skinCount: 1,
    skinUsed: Buffer.byteLength(JSON.stringify({ ...doc, author: '南屿的小站' })),
  })

  // Any site in the owner's browser could send this.
  const foreign = {
    method: 'POST',
    headers: { origin: 'http://elsewhere.test' },
    body: JSON.stringify({ id, action: 'approve' }),
  }
  expect((await fetch(`${base}/api/skins/review`, foreign)).status).toBe(401)
  await judge(id, 'approve')
  expect(await market()).toMatchObject([{ id, name: doc.name, author: '南屿的小站' }])

  await judge(id, 'reject', '太亮')
  expect(await market()).toEqual([])
  expect((await ask('/api/skins/pending')).value).toMatchObject({
    data: [{ id, status: 'rejected', note: '太亮' }],
  })
  expect(await mine()).toMatchObject({ skinCount: 0, skinUsed: 0 })

  await upload({ ...doc, config: { text: 'x'.repeat(20 << 20) } })
  const second = await upload({ ...doc, config: { text: 'x'.repeat(11 << 20) } })
  expect(second).toMatchObject({ status: 413, value: { error: '账号总量上限 30MB，还剩 10.00 MB' } })
  await judge(id, 'delete')
  expect((await judge(id, 'approve')).status).toBe(404)
})

test('an account cannot bury the list of the owner, who gets rid of its things at once', async () => {
  const { ask } = await startServer()
  const upload = async (name: string, count: number) => {
    const who = login(
      (await ask<{ token: string }>('/api/account/register', { name, password: '123456' })).value.token,
    )
    const doc = { mod: 'qz-dj', type: 'skin', name: '\u202e潮\u200f汐 ' }
    const send = () => ask<{ id: string }>('/api/skins/upload?kind=bg', doc, who)
    return Promise.all(Array.from({ length: count }, send))
  }
  const [first] = await upload('十七号', 1)
  const many = await upload('Flood', 25)
  const taken = many.filter(({ status }) => status === 200).map(({ value }) => value.id)
  expect(taken).toHaveLength(20)
  const waiting = async () =>
    (await ask<{ data: ReviewItem[] }>('/api/skins/pending')).value.data.map(({ id, name }) => [id, name])
  expect(await waiting()).toHaveLength(21)
  const judge = (id: string | undefined, action: string) => ask('/api/skins/review', { id, action })
  await judge(taken[0], 'approve')
  await judge(taken[1], 'deleteAll')
  expect(await waiting()).toEqual([
    [taken[0], '潮汐'],
    [first?.value.id, '潮汐'],
  ])
})

test('a text comes back as a download under its name', async () => {
  const { ask, base } = await startServer()
  const { value } = await ask<{ url: string }>('/api/share-doc', {
    text: '做一个“皮肤”',
    fname: "文档'(1).txt",
  })
  const reply = await fetch(base + value.url)
  expect(await reply.text()).toBe('做一个“皮肤”')
  expect(reply.headers.get('content-disposition')).toBe(
    `attachment; filename*=UTF-8''${encodeURIComponent('文档')}%27%281%29.txt`,
  )
})
