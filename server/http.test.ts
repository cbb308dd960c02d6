import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, request } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startServer } from '../test/instance'
import { type Call, readBody, router } from './http'
import { places } from './limits'
import { sendFile } from './send'

/** Sends that many MB, and the last byte when it is told to. */
function send(url: string, mb: number, more = {}) {
  const headers = { 'content-length': (mb << 20) + 1, expect: '100-continue', ...more }
  const sending = request(url, { method: 'POST', headers })
  // The server has begun with it.
  const taken = once(sending, 'continue')
  const reply = once(sending, 'response').then(([reply]) => (reply as IncomingMessage).resume().statusCode)
  reply.catch(() => {})
  sending.on('error', () => {})
  const sent = new Promise((resolve) => sending.write(Buffer.alloc(mb << 20, 32), resolve))
  onTestFinished(() => void sending.destroy())
  return { taken, sent, reply, end: () => void sending.end('}') }
}

test('bodies that are under way share one piece of memory, and the largest gives way', async () => {
  const server = createServer(
    router({ 'POST /take': async (call) => ({ size: (await readBody(call, 64 << 20)).length }) }, () => {}),
  ).listen(0)
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  const url = `http://localhost:${(server.address() as AddressInfo).port}/take`
  const large = [20, 21, 30].map((mb) => send(url, mb))
  await Promise.all(large.map(({ sent }) => sent))
  const small = send(url, 1)
  for (const { end } of [small, ...large]) end()
  expect(await small.reply).toBe(200)
  expect(await Promise.all(large.map(({ reply }) => reply))).toEqual([200, 200, 503])
})

/** Asks that many times on one connection, and reads nothing before it is told to. */
function mute(port: number, path: string, times = 1, from = '203.0.113.1') {
  const socket = connect(port, '127.0.0.1').pause()
  socket.on('error', () => {})
  socket.write(`GET ${path} HTTP/1.1\r\nhost: a\r\nx-forwarded-for: ${from}\r\n\r\n`.repeat(times))
  onTestFinished(() => void socket.destroy())
  return socket
}

test('an answer is made when the one before it has gone out, and those that nobody fetches have an end', async () => {
  let made = 0
  let ended = 0
  const large = ({ res }: Call) => {
    res.once('close', () => ended++)
    return { text: `${++made}`.padEnd(20 << 20) }
  }
  const dir = mkdtempSync(join(tmpdir(), 'qiravo-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  writeFileSync(join(dir, 'song'), Buffer.alloc(8 << 20))
  let songs = 0
  const song = (call: Call) => {
    songs++
    return sendFile(call, join(dir, 'song'), 'audio/mpeg')
  }
  const routes = { 'GET /large': large, 'GET /small': () => ({}), 'GET /song': song }
  const server = createServer(router(routes, () => {})).listen(0)
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  const settled = () => fetch(`http://localhost:${port}/small`).then((reply) => reply.text())

  const line = mute(port, '/large', 3)
  await expect.poll(() => made).toBe(1)
  await settled()
  expect(made).toBe(1)
  let read = 0
  line.resume().on('data', ({ length }) => {
    read += length
  })
  await expect.poll(() => read).toBeGreaterThan(60 << 20)
  expect(made).toBe(3)

  const other = mute(port, '/large', 1, '203.0.113.2')
  const many = Array.from({ length: 9 }, () => mute(port, '/large'))
  await expect.poll(() => made).toBe(13)
  const closed = () => new Promise((resolve) => server.getConnections((_, count) => resolve(count)))
  // Six fit in; beside them are the line above and the one that asks for little.
  await expect.poll(closed).toBeLessThanOrEqual(8)
  const [head] = await once(other.resume(), 'data')
  expect([String(head).slice(0, 15), many.length]).toEqual(['HTTP/1.1 200 OK', 9])

  // What is read ahead of files counts too: one more answer gives way to them, beside the four that did and the four that
  // were fetched.
  await expect.poll(() => ended).toBe(8)
  mute(port, '/large')
  await expect.poll(() => made).toBe(14)
  for (let i = 0; i < 40; i++) mute(port, '/song', 1, '203.0.113.3')
  await expect.poll(() => songs).toBe(40)
  await expect.poll(() => ended).toBe(9)
})

test('a recording waits for its place when there are many', async () => {
  const { base } = await startServer()
  const from = (address: number) =>
    send(`${base}/api/recognize`, 1, { 'x-forwarded-for': `203.0.113.${address}` })
  const held: ReturnType<typeof from>[] = []
  for (const address of [1, 1, 1, 1, 2, 2, 2, 3, 3]) {
    const one = from(address)
    await one.taken // the first of them is to have a place
    held.push(one)
  }
  const next = from(4)
  next.end()
  let status: unknown
  next.reply.then((value) => {
    status = value
  })
  // Many small requests later it still waits.
  for (let i = 0; i < 20; i++) await fetch(`${base}/api/health`)
  expect(status).toBeUndefined()
  held[0]?.end()
  // Each of them is only blanks.
  await expect.poll(() => status).toBe(400)
  for (const { end } of held) end()
  expect(await Promise.all(held.map(({ reply }) => reply))).toEqual(held.map(() => 400))
})

test('whoever asks on and on keeps nobody waiting, also with the help of friends', async () => {
  const enter = places(2, 1)
  const served: string[] = []
  const visit = (key: string) => enter(key, async () => served.push(key))
  await Promise.all([...'abcdef'.repeat(10), 'new'].map(visit))
  expect(served.indexOf('new')).toBeLessThan(12)
})

test('who dawdles in a place gives way to another address, not once everything is there', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const enter = places(2, 2)
  const ended: string[] = []
  const visit = (key: string, isComplete = false) =>
    enter(
      key,
      (complete) => {
        if (isComplete) complete()
        return new Promise(() => {})
      },
      () => ended.push(key),
    )
  visit('quick', true)
  visit('slow')
  visit('slow')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(ended).toEqual([])
  visit('new')
  await vi.advanceTimersByTimeAsync(1)
  expect(ended).toEqual(['slow'])

  // In a line that is too long, the one who fills it is refused.
  const refused: string[] = []
  const wait = (key: string) => visit(key).catch(() => refused.push(key))
  for (let i = 0; i < 100; i++) wait('crowd')
  wait('another')
  await vi.advanceTimersByTimeAsync(1)
  expect(new Set(refused)).toEqual(new Set(['crowd']))
})
