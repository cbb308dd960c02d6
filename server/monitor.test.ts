import { expect, test } from 'vitest'
import type { HeartbeatReply } from '../protocol/client'
import type { PanelData } from '../protocol/panel'
import { startServer } from '../test/instance'

const beat = (cid: string, more = {}) => ({
  cid,
  ver: 'v1',
  ua: 'iPhone',
  playing: true,
  song: '夜曲',
  spec: 'rt',
  ...more,
})
const error = (at: number, msg: string) => ({ at, msg, src: 'app.js:1' })

test('the owner sees who plays what, and each error once', async () => {
  const server = await startServer()
  await server.ask('/api/client/param', beat('one-aaaa', { errors: [error(1, '<b>x</b>')] }))
  // The reply was lost: the same error comes again, with a new one.
  await server.ask('/api/client/param', beat('one-aaaa', { errors: [error(1, '<b>x</b>'), error(2, 'y')] }))
  await server.ask('/api/client/param', beat('two-bbbb', { errors: [null, error(3, 'z')], playing: 'yes' }))
  await server.ask('/api/client/diag', { cid: 'two-bbbb', ver: 'v1', diag: { a: 1 } })

  const look = async (from: typeof server) => (await from.ask<PanelData>('/panel/data')).value
  const data = await look(server)
  expect(data).toMatchObject({ ok: true, clientCount: 2, alerts: expect.any(Array) })
  expect(data.clients).toMatchObject([
    { cid: '手机-AAAA', song: '夜曲', playing: true, hasDiag: false },
    { cid: '手机-BBBB', playing: false, hasDiag: true },
  ])
  expect(data.errors.map(({ msg }) => msg)).toEqual(['<b>x</b>', 'y', 'z'])
  expect(data.net.totalBytes).toBeGreaterThan(0)

  // Where all devices of a house have many, they hear the owner's wishes all the same.
  await server.ask('/panel/diag-request', {})
  const asked = Array.from({ length: 70 }, (_, i) =>
    server.ask<HeartbeatReply>('/api/client/param', beat(`${i % 20}`, { errors: [error(10 + i, 'again')] })),
  )
  for (const { value } of await Promise.all(asked)) expect(value.wantDiag).toBeGreaterThan(0)

  // Errors outlive the server; nobody else may read them.
  const next = await server.restart('SIGKILL')
  expect((await look(next)).errors).toHaveLength(30)
  for (const path of ['/panel/data', '/panel/export', '/panel/client-diag?cid=two-bbbb'])
    expect((await next.ask(path, undefined, { headers: { 'x-forwarded-for': '203.0.113.9' } })).status).toBe(
      401,
    )
})

test('a website that sends reports pushes out none of the players', async () => {
  const server = await startServer()
  const send = async (cid: string, size: number, headers = {}) => {
    const body = { cid, ver: 'v1', diag: { text: 'x'.repeat(size) } }
    return (await server.ask('/api/client/diag', body, { headers })).status
  }
  const fail = (cid: string, msgs: string[], headers = {}) =>
    server.ask(
      '/api/client/param',
      { cid, errors: msgs.map((msg, at) => ({ at: at + 1, msg })) },
      { headers },
    )
  await send('player', 10)
  await fail('player', ['real'])
  const website = (i: number) => ({ origin: `https://${i}.evil.example` })
  expect(await send('large', 300_000, website(0))).toBe(413)
  for (let i = 0; i < 40; i++) expect(await send(`fake ${i}`, 250_000, website(i))).toBe(200)
  const kept = async (cid: string) => (await server.ask(`/panel/client-diag?cid=${cid}`)).status
  expect([await kept('player'), await kept('fake 19'), await kept('fake 0')]).toEqual([200, 200, 404])
  const fakes = Array.from({ length: 30 }, (_, i) => `fake ${i}`)
  for (const cid of ['one', 'two']) await fail(cid, fakes, website(0))
  for (let i = 0; i < 310; i++) await fail(`fake ${i}`, ['x'], website(i))
  const { errors, clients } = (await server.ask<PanelData>('/panel/data')).value
  expect(errors.map(({ msg }) => msg)).toContain('real')
  expect([clients.length, clients[0]?.cidFull]).toEqual([300, 'player'])
})
