import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { LiveModeRequest, LiveNow, RelayStatus, RenderServiceStatus } from '../protocol/live'
import { clientAddress, houseAddresses, isAtMachine, isHousePage, isOwnSite, lanAddress } from './address'
import { sendBytes } from './answers'
import { sendPage } from './files'
import {
  type Call,
  patience,
  Refusal,
  type Routes,
  readBody,
  readJson,
  redirect,
  refuseOrigins,
  router,
} from './http'
import { type Cutter, cutStream } from './live_cut'
import type { Store } from './store'

//  recorder ─► POST /ingest ─► cutter ─► numbered pieces ─┬► viewers in the house: a port of its own
//                                                         └► viewers elsewhere: /live/ beside the player
//
// Pages on a phone know only that port; the relay tells everybody else where it is.

/** Pieces of about half a second. Who falls further behind goes on with the newest. */
const KEPT = 40
/** Fewer, when they are large, bytes. */
const KEPT_BYTES = 64 << 20
/** Who has sent nothing for so long may be replaced by anybody, ms. */
const SILENT = 30_000
/** A viewer's request waits so long for the next piece, ms. */
const PATIENCE = 10_000
const CHUNK_MOST = 32 << 20
/** Requests of viewers that are counted. */
const MOST_ASKED = 1000
/** So begins every recording. */
const MAGIC = Buffer.from([0x1a, 0x45, 0xdf, 0xa3])

interface Stream {
  id: string
  cutter: Cutter
  type: string
  head: Buffer
  pieces: Buffer[]
  /** Their bytes. */
  size: number
  /** Pieces so far: the newest has this number. */
  made: number
  at: number
}
interface Sender {
  /** Its address and its browser: by IPv6 a house has one address. */
  id: string
  isPhone: boolean
  at: number
}

const REMEMBERED = 'live-from'
const idOf = ({ req }: Call) => `${clientAddress(req)} ${req.headers['user-agent']}`
const seconds = (since: number) => Math.round((performance.now() - since) / 100) / 10

export function createLive(store: Store, wantedPort: number) {
  // A restarted server goes on taking the broadcast in.
  let sender: Sender | null = JSON.parse(store.setting(REMEMBERED) ?? 'null')
  if (sender) sender.at = performance.now()
  let stream: Stream | null = null
  /** The first bytes of a chunk that may yet turn out to begin a recording. */
  let held: Buffer = Buffer.alloc(0)
  /** Requests that wait for something new. */
  const waiting = new Set<() => void>()
  const viewer = { at: 0, ip: '' }
  let asked: number[] = []
  const relayed = { at: Number.NEGATIVE_INFINITY, bytes: 0 }

  const isSending = () => sender !== null && performance.now() - sender.at < SILENT
  const running = () => (isSending() && stream?.type && stream.pieces.length ? stream : null)
  const tell = () => {
    for (const wake of waiting) wake()
  }

  function setSender(next: Sender | null) {
    sender = next
    store.set(REMEMBERED, next && JSON.stringify(next))
    endStream()
  }
  function endStream() {
    stream?.cutter.end()
    stream = null
    held = Buffer.alloc(0)
    tell()
  }
  function begin() {
    endStream()
    const mine: Stream = {
      id: Date.now().toString(36),
      type: '',
      head: Buffer.alloc(0),
      pieces: [],
      size: 0,
      made: 0,
      at: performance.now(),
      cutter: cutStream({
        head: (bytes, type) => {
          Object.assign(mine, { head: bytes, type })
          tell()
        },
        piece(bytes) {
          mine.pieces.push(bytes)
          mine.size += bytes.length
          while (mine.pieces.length > KEPT || (mine.pieces.length > 1 && mine.size > KEPT_BYTES))
            mine.size -= mine.pieces.shift()?.length ?? 0
          mine.made++
          mine.at = performance.now()
          tell()
        },
        // The next chunk is refused, and its sender records anew.
        broken(error) {
          console.warn('Live broadcast:', error)
          if (stream === mine) endStream()
        },
      }),
    }
    stream = mine
  }

  /** A recorder may cut anywhere, even in the recording's first bytes. */
  function take(chunk: Buffer) {
    const all = held.length ? Buffer.concat([held, chunk]) : chunk
    held = Buffer.alloc(0)
    if (all.length < MAGIC.length && MAGIC.subarray(0, all.length).equals(all)) {
      held = all
      return
    }
    if (all.subarray(0, MAGIC.length).equals(MAGIC)) begin()
    // Without the recording's beginning no decoder can go on.
    if (!stream) throw restart()
    stream.cutter.write(all)
  }

  /** For a sender who may go on, with a mode request and a new recording. */
  const restart = () => new Refusal(422, '录制需要重新开始')

  const checkPage = ({ req }: Call) => {
    if (!isHousePage(req)) throw new Refusal(403, '只接受家里的页面')
  }

  /** Resolves when `ready` finds something, or after a while with nothing. */
  function soon<T>({ res }: Call, ready: () => T | undefined): Promise<T | undefined> {
    const now = ready()
    if (now !== undefined) return Promise.resolve(now)
    return new Promise((resolve) => {
      const end = (value?: T) => {
        clearTimeout(timer)
        waiting.delete(wake)
        res.off('close', gone)
        resolve(value)
      }
      const gone = () => end()
      const wake = () => {
        const value = ready()
        if (value !== undefined) end(value)
      }
      const timer = setTimeout(gone, PATIENCE)
      waiting.add(wake)
      res.once('close', gone)
    })
  }

  /** The pages and pieces of viewers, below an address. Only these pages get what is broadcast, not any website. */
  const viewerRoutes = (base: string, isRelay: boolean): Routes => ({
    [`GET ${base}`]: (call: Call) => sendPage({ ...call, path: '/viewer.html' }),
    [`GET ${base}viewer.js`]: (call: Call) => sendPage({ ...call, path: '/viewer.js' }),
    /** `not`: the stream that the viewer knows already. */
    async [`GET ${base}api/live`](call: Call): Promise<LiveNow> {
      refuseOrigins(call.res)
      const found = await soon(call, () => {
        const now = running()
        return now && now.id !== call.query.get('not') ? now : undefined
      })
      return found ? { id: found.id, type: found.type, newest: found.made } : {}
    },
    async [`GET ${base}piece`](call: Call) {
      const { res, query, req } = call
      refuseOrigins(res)
      const [id, n] = [query.get('id'), Number(query.get('n'))]
      const address = clientAddress(req)
      Object.assign(viewer, { at: performance.now(), ip: address === 'loopback' ? lanAddress() : address })
      asked = [...asked.filter((at) => performance.now() - at < 10_000), performance.now()].slice(-MOST_ASKED)
      const bytes = await soon(call, () => {
        const now = running()
        if (now?.id !== id) return null
        if (n === 0) return now.head
        const back = now.made - n
        return back < 0 ? undefined : (now.pieces[now.pieces.length - 1 - back] ?? null)
      })
      // Gone for good, or not here yet.
      if (!bytes) return void res.writeHead(bytes === null ? 410 : 204).end()
      if (isRelay) Object.assign(relayed, { at: performance.now(), bytes: relayed.bytes + bytes.length })
      sendBytes(res, 200, { 'content-type': 'application/octet-stream', 'cache-control': 'no-store' }, bytes)
    },
  })

  const service = createServer(
    patience,
    router(
      {
        ...viewerRoutes('/', false),
        'GET /api/ping': () => ({ zv: 'render' }),
        'GET /api/status': (call): RenderServiceStatus => {
          checkPage(call)
          const now = running()
          return {
            ver: 3,
            mode: sender ? (sender.isPhone ? 'handset' : 'phone') : 'canvas',
            lanUrl: `http://${houseAddresses()[0] ?? lanAddress()}:${port()}/`,
            hls: {
              newestAge: now ? seconds(now.at) : undefined,
              produced: now?.made ?? 0,
              req10: asked.filter((at) => performance.now() - at < 10_000).length,
            },
            mirror: {
              on: performance.now() - relayed.at < 12_000,
              sentMB: Math.round(relayed.bytes / 1e5) / 10,
            },
          }
        },
        'GET /api/tvstat': (call) => {
          checkPage(call)
          return viewer.at ? { ago: seconds(viewer.at), ip: viewer.ip } : {}
        },
        'POST /api/mode': async (call) => {
          checkPage(call)
          const { mode, hd } = await readJson<LiveModeRequest>(call)
          const id = idOf(call)
          const isPhone = hd !== true
          const isOther = sender?.id !== id
          if (mode === 'canvas') {
            // Who gives way to another, or never got to send, must not end the other's broadcast.
            if (isOther && isSending()) return { ok: false }
            setSender(null)
            return { ok: true }
          }
          if (mode !== 'phone' || (!isPhone && isOther && sender?.isPhone && isSending()))
            return { ok: false }
          if (isOther || sender?.isPhone !== isPhone) setSender({ id, isPhone, at: performance.now() })
          else if (sender) sender.at = performance.now()
          return { ok: true }
        },
        'POST /ingest': async (call) => {
          checkPage(call)
          const chunk = await readBody(call, CHUNK_MOST)
          if (sender?.id !== idOf(call))
            throw isSending() ? new Refusal(409, '现在由别的设备直播') : restart()
          sender.at = performance.now()
          if (call.query.get('reset') === '1') endStream()
          take(chunk)
          return { ok: true }
        },
        // The sound comes with the recording.
        'POST /api/pcm': ({ res }) => void res.writeHead(204).end(),
      },
      () => {
        throw new Refusal(404, '没有这个页面')
      },
    ),
  )
  const port = () => (service.address() as AddressInfo | null)?.port ?? 0
  service.on('error', (error: NodeJS.ErrnoException) =>
    console.warn(
      error.code === 'EADDRINUSE'
        ? `Port ${wantedPort} is taken, so there are no live broadcasts. Choose another with --live-port.`
        : `No live broadcasts: ${error.message}`,
    ),
  )

  const relay: Routes = {
    'GET /live': ({ res }) => redirect(res, '/live/'),
    ...viewerRoutes('/live/', true),
    'GET /live/api/relay': (call): RelayStatus => {
      const { req } = call
      if (!isOwnSite(req)) checkPage(call)
      const now = running()
      return {
        ago: now ? seconds(now.at) : undefined,
        files: now?.pieces.length ?? 0,
        lan: port() ? houseAddresses() : [],
        lanPort: port(),
        own: port() > 0 && isAtMachine(req),
      }
    },
  }
  return { routes: relay, start: () => void service.listen(wantedPort) }
}
