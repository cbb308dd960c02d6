/*
 * Checks live broadcasting over real HTTP: a server is started, its live port is asked for, and
 * requests under chosen addresses play sender and viewer. Two tests feed the cutter directly,
 * where memory and timestamps matter. The recordings are built in memory from filler frames, so
 * container, key frames and times are what count. In the HTTP tests a mode request must name the
 * sender before ingest takes its bytes.
 */
import type { IncomingMessage } from 'node:http'
import {
  ALL_FORMATS,
  BufferSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacket,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  MkvOutputFormat,
  Output,
  WebMOutputFormat,
} from 'mediabunny'
import { expect, test } from 'vitest'
import type { LiveNow, RelayStatus, RenderServiceStatus } from '../protocol/live'
import { type Instance, startServer } from '../test/instance'
import { isHousePage } from './address'
import { cutStream } from './live_cut'

/** By IPv6 a house has one address. */
const [COMPUTER, PHONE] = ['fd12::10', 'fd12::20']

/** The service of that server, as a browser at that address sees it. */
async function serviceOf({ ask }: Instance, from = '') {
  const { value } = await ask<RelayStatus>('/live/api/relay')
  // The service knows a sender by address and user agent together, so one distinct text in both
  // headers tells two devices apart.
  const headers: Record<string, string> = from ? { 'x-forwarded-for': from, 'user-agent': from } : {}
  const send = async (path: string, body?: string | Uint8Array<ArrayBuffer>, more = {}) => {
    const options = body === undefined ? {} : { method: 'POST', body }
    const reply = await fetch(`http://127.0.0.1:${value.lanPort}${path}`, {
      ...options,
      headers: { ...headers, ...more },
    })
    return { status: reply.status, bytes: Buffer.from(await reply.arrayBuffer()) }
  }
  return {
    send,
    mode: async (body: object) =>
      JSON.parse((await send('/api/mode', JSON.stringify(body))).bytes.toString()).ok,
    json: async <T>(path: string): Promise<T> => JSON.parse((await send(path)).bytes.toString()),
  }
}

/** Three seconds as a recorder would write them; nobody here looks into the pictures. */
async function recording(size = 200, key = 5) {
  const target = new BufferTarget()
  const output = new Output({ format: new WebMOutputFormat({ appendOnly: true }), target })
  const source = new EncodedVideoPacketSource('vp8')
  output.addVideoTrack(source)
  await output.start()
  const decoderConfig = { codec: 'vp8', codedWidth: 320, codedHeight: 180 }
  for (let i = 0; i <= 15; i++) {
    // With key = 5 the key frames are i = 0, 5, 10 and 15, at 0, 1, 2 and 3 s. A piece closes when
    // a later key frame arrives, so the sixteenth frame lets out the stretch from 2 to 3 s while
    // the stream stays open.
    const packet = new EncodedPacket(new Uint8Array(size).fill(i), i % key ? 'delta' : 'key', i / 5, 0.2)
    await source.add(packet, { decoderConfig })
  }
  await output.finalize()
  return new Uint8Array(target.buffer as ArrayBuffer)
}

test('viewers get a recording in pieces, however it was cut, and follow it to the next one', async () => {
  const server = await startServer()
  const { send, mode, json } = await serviceOf(server)
  const bytes = await recording()
  // The lone first byte matches the start of the magic, so it is held and answered with 200. The
  // next 699 bytes are joined to it, and only then does the stream begin.
  const sendAll = async () => {
    // A recorder's first chunk may be a single byte.
    for (const [from, to] of [
      [0, 1],
      [1, 700],
      [700, bytes.length],
    ] as const)
      expect((await send('/ingest', bytes.slice(from, to))).status).toBe(200)
  }
  expect(await mode({ mode: 'phone', hd: true })).toBe(true)
  await sendAll()
  const first = await json<LiveNow>('/api/live')
  expect(first.type).toBe('video/webm; codecs="vp8"')
  const piece = async (n: number) =>
    (await send(`/piece?id=${first.id}&n=${n}`)).bytes.subarray(0, 4).toString('hex')
  // Number 0 is the head; pieces count from 1. With 3 made and 3 kept, n = 1 is 2 back from the
  // newest, so index 3 - 1 - 2 = 0.
  expect([await piece(0), await piece(1)]).toEqual(['1a45dfa3', '1f43b675'])
  // The viewer's page comes from the same server: no other may read along.
  const { lanPort } = (await server.ask<RelayStatus>('/live/api/relay')).value
  for (const base of [`http://127.0.0.1:${lanPort}/`, `${server.base}/live/`])
    for (const path of ['api/live', `piece?id=${first.id}&n=1`]) {
      // The request itself succeeds; the absent header is what makes a browser withhold the reply
      // from a page of another origin.
      const reply = await fetch(base + path, { headers: { origin: 'http://elsewhere.test' } })
      expect([reply.status, reply.headers.get('access-control-allow-origin')]).toEqual([200, null])
    }

  const back = await serviceOf(await server.restart())
  // Its sender is known still, but nobody can go on in the middle of a recording.
  expect((await back.json<RenderServiceStatus>('/api/status')).mode).toBe('phone')
  // The stored sender matches, so this is not 409; but the stream lived in memory, and bytes from
  // 700 on carry no beginning.
  expect((await back.send('/ingest', bytes.slice(700))).status).toBe(422)
  expect((await back.send('/ingest', bytes)).status).toBe(200)
  expect((await back.json<LiveNow>(`/api/live?not=${first.id}`)).id).toBeTruthy()
  expect((await back.send(`/piece?id=${first.id}&n=1`)).status).toBe(410)
})

test('a recording without key frames ends before it fills the memory', async () => {
  const bytes = await recording(4 << 20, 100)
  const errors: unknown[] = []
  const cutter = cutStream({
    head: () => {},
    piece: () => expect.unreachable(),
    broken: (error) => void errors.push(error),
  })
  // Only frame 0 is a key frame, and nothing is awaited here, so no piece resets the count between
  // writes. The limit of 32 MiB is tested before adding: 33 writes of 1 MiB pass, and the 34th
  // reports the error.
  for (let at = 0; at < bytes.length && !errors.length; at += 1 << 20)
    cutter.write(bytes.slice(at, at + (1 << 20)))
  expect(String(errors)).toContain('no key frame')
  cutter.end()
})

test('sound and picture stay together after a busy browser gave two packets the same time', async () => {
  const target = new BufferTarget()
  const output = new Output({ format: new MkvOutputFormat({ appendOnly: true }), target })
  const [picture, sound] = [new EncodedVideoPacketSource('avc'), new EncodedAudioPacketSource('opus')]
  output.addVideoTrack(picture)
  output.addAudioTrack(sound)
  await output.start()
  const description = new Uint8Array(
    Buffer.from('0142c020ffe100136742c0208c8d407808bf737010d0107844235001000468ce3c80', 'hex'),
  )
  const avc = { codec: 'avc1.42c01e', codedWidth: 320, codedHeight: 180, description }
  const opus = { codec: 'opus', sampleRate: 48_000, numberOfChannels: 2 }
  for (let i = 0; i < 100; i++) {
    const nal = new Uint8Array([0, 0, 0, 2, 101, i])
    await picture.add(new EncodedPacket(nal, 'key', i * 0.06, 0.06), { decoderConfig: avc })
    // Nothing for a while, then two at once.
    const at = i > 9 && i < 13 ? 0.78 : i * 0.06
    // Packets 10, 11 and 12 are moved to 0.78 s, where packet 13 falls anyway (13 times 0.06). The
    // cutter spreads the four to 0.78, 0.781, 0.782 and 0.783 s.
    await sound.add(new EncodedPacket(new Uint8Array([0xf8, i]), 'key', at, 0.06), { decoderConfig: opus })
  }
  await output.finalize()

  let head = Buffer.alloc(0)
  const pieces: Buffer[] = []
  const cutter = cutStream({
    head: (bytes) => {
      head = bytes as typeof head
    },
    piece: (bytes) => void pieces.push(bytes),
    broken: expect.unreachable,
  })
  cutter.write(new Uint8Array(target.buffer as ArrayBuffer))
  // Writing only queues bytes and the cutting runs later, so this polls. The pictures are 6 s of
  // key frames and a piece lasts at least 0.3 s, which allows about 20; the crowded times at 0.78
  // s lie in the early ones.
  await expect.poll(() => head.length && pieces.length).toBeGreaterThan(10)
  cutter.end()
  const input = new Input({
    formats: ALL_FORMATS,
    source: new BufferSource(Buffer.concat([head, ...pieces])),
  })
  const track = await input.getPrimaryAudioTrack()
  let long = 0
  for await (const { duration } of new EncodedPacketSink(track as NonNullable<typeof track>).packets())
    long += duration
  // The 100 sound packets span 6 s; stretched durations would carry the sum past this bound.
  expect(long).toBeLessThan(6.5)
})

test('a phone takes over from the computer, which cannot end its broadcast', async () => {
  const server = await startServer()
  const [computer, phone] = [await serviceOf(server, COMPUTER), await serviceOf(server, PHONE)]
  const bytes = await recording()
  // With hd this sender counts as a computer. The request alone keeps it active for 30 s, so the
  // refusals below hold before it has sent a byte.
  expect(await computer.mode({ mode: 'phone', hd: true })).toBe(true)
  // A phone that never got to send leaves the computer alone.
  expect(await phone.mode({ mode: 'canvas' })).toBe(false)
  expect((await phone.send('/ingest', bytes)).status).toBe(409)

  // Without hd it counts as a phone, which may replace a sender that is still active; the reverse
  // is refused below.
  expect(await phone.mode({ mode: 'phone' })).toBe(true)
  expect((await phone.send('/ingest?reset=1', bytes)).status).toBe(200)
  // Without a word of the recording, too: so asks who was away.
  expect((await phone.send('/ingest', '')).status).toBe(200)
  // The sender is compared before the chunk is looked at, so even an empty body gets 409 from a
  // device that was replaced.
  expect((await computer.send('/ingest', '')).status).toBe(409)
  expect(await computer.mode({ mode: 'phone', hd: true })).toBe(false)
  expect(await computer.mode({ mode: 'canvas' })).toBe(false)
  expect((await computer.json<RenderServiceStatus>('/api/status')).mode).not.toBe('phone')
  // The answer is dropped; the call is made for its waiting, since files stays 0 until the first
  // piece is cut.
  await computer.json('/api/live')
  expect((await server.ask<RelayStatus>('/live/api/relay')).value.files).toBeGreaterThan(0)

  expect(await phone.mode({ mode: 'canvas' })).toBe(true)
  expect((await server.ask<RelayStatus>('/live/api/relay')).value.files).toBe(0)
})

test('only pages of the house and apps may broadcast', async () => {
  const server = await startServer()
  const { send } = await serviceOf(server)
  const answers = async (origin: string, agent = 'Browser') =>
    (await send('/api/mode', '{"mode":"phone"}', { origin, 'user-agent': agent })).status
  for (const origin of ['http://192.168.1.5:8000', 'http://localhost:8000', 'http://music.local:8000'])
    expect(await answers(origin)).toBe(200)
  for (const origin of ['https://elsewhere.example', 'http://10.evil.example', 'http://8.8.8.8', 'null'])
    expect(await answers(origin)).toBe(403)
  expect(await answers('null', 'ZelvoriDJ/9')).toBe(200)
  const at = (host: string) => ({ headers: { origin: 'http://[2001:db8::1]:8000', host } }) as IncomingMessage
  // A public IPv6 origin counts as the house when the request went to the same address, though the
  // ports, 8000 and 8790, differ.
  expect(['[2001:db8::1]:8790', '[2001:db8::2]:8790'].map((host) => isHousePage(at(host)))).toEqual([
    true,
    false,
  ])
  // Nor do others learn where the house's devices are.
  const elsewhere = { headers: { origin: 'https://elsewhere.example' } }
  expect((await server.ask('/live/api/relay', undefined, elsewhere)).status).toBe(403)
  expect((await send('/api/tvstat', undefined, elsewhere.headers)).status).toBe(403)
})
