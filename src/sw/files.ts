import { mirrorsOf } from '../boot/mirrors'
import { _swDiag } from './messages'

// The player's own files. Scripts come from the cache first, so the player starts at once and without a network;
// every start renews them behind its back. What the cache lacks comes from the mirrors that the server names, since
// the server's own line may be slow, and then from the server.

/** Holds every release: entries are replaced in place. */
export const CACHE = 'zv-v9.67'
export const SHARE_CACHE = 'zv-share'

const INDEX = './index.html'
/** The paths that open the player. */
const START = /^\/(index\.html)?$/
/** What a start without a network needs. A copy serves every version, whatever its query; the largest has the page's own
 *  address, so that it is not loaded a second time, and the next start finds it at once. */
const SHELL = [
  INDEX,
  `./app.js?v=${VERSION}`,
  './modengine.js',
  './manifest.json',
  './player-ball.png',
  ...['detect', 'ios', 'android', 'pc', 'tv', 'older'].map((name) => `./platform/${name}.js`),
]
/** What is worth fetching from a mirror. */
const FAST =
  /^((app|modengine|mode3d|mic_worklet|tag_reader)\.js|manifest\.json|platform\/|models\/|_compiled_tv\/|downloads\/)|icon-\d+\.png$/

const MIRROR_NAV_MS = 6000
const MIRROR_MS = 8000
/** A dead line may keep a request for minutes. */
const LATE_MS = 10_000

/** Another program may have had this address for a while: its answers must not be there when the player is back. */
async function isOurs(pathname: string, reply: Response) {
  const type = reply.headers.get('content-type') ?? ''
  if (pathname.endsWith('.js')) return /javascript/i.test(type)
  if (START.test(pathname)) return (await reply.clone().text()).includes('<title>QiravoDJ</title>')
  return !/html/i.test(type)
}

/** Whatever goes wrong here is made good by later requests. */
let precaching: Promise<unknown> | undefined
export function precache() {
  const add = async (path: string) => {
    const request = new Request(path, { cache: 'no-cache' })
    const reply = await fetch(request)
    if (reply.ok) await store(request, reply)
  }
  precaching = Promise.all(SHELL.map((path) => add(path).catch(() => {})))
  void _fastBases()
  return precaching
}

export async function fileResponse(event: FetchEvent): Promise<Response> {
  const { request } = event
  // The browser may end a worker that only works for itself.
  if (precaching) event.waitUntil(precaching.catch(() => {}))
  const nav = request.mode === 'navigate'
  const copy = !nav && (await caches.match(request))
  if (copy) return copy
  const reply = fetched(event)
  event.waitUntil(reply)
  // Only the player itself has a copy to start from.
  if (nav && !START.test(new URL(request.url).pathname)) return reply
  const late = new Promise<Response>((resolve) => {
    setTimeout(async () => resolve((await kept(request)) ?? reply), LATE_MS)
  })
  return Promise.race([reply, late])
}

async function fetched(event: FetchEvent): Promise<Response> {
  const { request } = event
  const nav = request.mode === 'navigate'
  const { pathname, search } = new URL(request.url)
  const rel = pathname.slice(1)
  const keep = (reply: Response, known = false) => void event.waitUntil(store(request, reply.clone(), known))

  if (nav || FAST.test(rel)) {
    const reply = await fromMirrors(rel, search, nav ? MIRROR_NAV_MS : MIRROR_MS, nav ? 'NAV-FAST' : 'FAST')
    if (reply) {
      keep(reply, true)
      return reply
    }
  }
  try {
    const reply = await fetch(request, { cache: 'no-cache' })
    if (reply.ok) keep(reply)
    _swDiag(reply.ok ? `SLOW ${rel}` : `SLOW-BAD ${rel} st=${reply.status}`)
    // A tunnel or proxy answers for a server that is down: to the user that is a start without a network.
    const down = reply.status >= 500 && (!nav || START.test(pathname))
    return (down && (await kept(request))) || reply
  } catch {
    // Its files lie beside the start page: below any other address it would not find them.
    if (nav && !START.test(pathname) && (await cachedIndex())) return Response.redirect('./', 302)
    const offline = () => (nav ? offlinePage() : new Response(null, { status: 504, statusText: 'Offline' }))
    return (await kept(request)) ?? offline()
  }
}

/** What stands in for a file that cannot be fetched. */
const kept = (request: Request) =>
  request.mode === 'navigate'
    ? cachedIndex()
    : caches.match(request, { ignoreSearch: true, ignoreVary: true })
const cachedIndex = async () => (await caches.match(INDEX)) ?? caches.match('./')

/** Keeps a fetched file. The start page is kept for starts without a network too, whatever its query was. */
async function store(request: Request, reply: Response, known = false) {
  const cache = await caches.open(CACHE)
  const { pathname, search } = new URL(request.url)
  try {
    if (!known && !(await isOurs(pathname, reply))) return
    if (request.mode === 'navigate' && START.test(pathname)) await cache.put(INDEX, reply.clone())
    await cache.put(request, reply)
    if (!search) return
    // The same file of an older release.
    for (const old of await cache.keys(request, { ignoreSearch: true }))
      if (old.url !== request.url) await cache.delete(old)
  } catch {}
}

/** Origins that serve the player's files faster, as the server names them. Asked for once in the worker's life. */
let _fbP: Promise<string[]> | undefined
function _fastBases() {
  _fbP ??= (async () => {
    const reply = await fetch('/api/health', { cache: 'no-store', signal: AbortSignal.timeout(MIRROR_MS) })
    return reply.ok ? mirrorsOf(await reply.json()) : []
  })().catch(() => [])
  return _fbP
}

/** SHA-256 of every file that belongs to the player, from its own server. */
let hashes: Record<string, string> | undefined
async function hashOf(rel: string) {
  hashes ??= (await (await fetch('./hashes.json', { cache: 'no-cache' })).json()) as Record<string, string>
  return hashes[rel || 'index.html']
}

/** A mirror's name may belong to somebody else by now, and what it sends would run as the player: only the very bytes
 *  that the server has are taken. */
async function fromMirrors(
  rel: string,
  search: string,
  ms: number,
  word: string,
): Promise<Response | undefined> {
  const bases = (await _fastBases()).filter((base) => base !== location.origin)
  for (const base of bases) {
    const short = base.slice(0, 42)
    try {
      const url = `${base}/${rel || 'index.html'}${search}`
      const reply = await fetch(url, { mode: 'cors', cache: 'no-store', signal: AbortSignal.timeout(ms) })
      if (!reply.ok) {
        _swDiag(`FAST-BAD ${rel} st=${reply.status} ${short}`)
        continue
      }
      const bytes = await reply.arrayBuffer()
      if ((await sha256(bytes)) !== (await hashOf(rel))) throw new Error('other content')
      _swDiag(`${word} ${rel} via ${base.replace(/^\w+:\/\//, '')}`)
      // Made anew: the page must not take the mirror for its own address.
      return new Response(bytes, { headers: reply.headers })
    } catch (error) {
      _swDiag(`FAST-ERR ${rel} ${(error as Error).message} ${short}`)
    }
  }
  if (bases.length) _swDiag(`FAST-ALL-FAIL ${rel}`)
}

async function sha256(bytes: ArrayBuffer) {
  const sum = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
  return Array.from(sum, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

/** Scripts whose address is the same throughout a release; the others are tagged by their content. */
const SAME_ADDRESS = /\/(app|tag_reader|mic_worklet|vendor\/\w+)\.js$/

/** Renews them. The page that starts now runs the old ones; the next start has the new. */
export async function revalidated() {
  if (!navigator.onLine) return
  const cache = await caches.open(CACHE)
  for (const request of await cache.keys()) {
    const { origin, pathname } = new URL(request.url)
    if (origin === location.origin && SAME_ADDRESS.test(pathname)) await revalidate(cache, request)
  }
}

async function revalidate(cache: Cache, { url }: Request) {
  const { pathname, search } = new URL(url)
  const old = await cache.match(url)
  const since = old?.headers.get('last-modified')
  let reply: Response | undefined
  try {
    const headers: HeadersInit = since ? { 'if-modified-since': since } : {}
    reply = await fetch(url, { cache: 'no-cache', headers })
    if (reply.status === 304) return _swDiag(`REVAL 304 ${pathname}`)
  } catch {}
  if (!reply?.ok || !(await isOurs(pathname, reply)))
    reply = await fromMirrors(pathname.slice(1), search, MIRROR_MS, 'FAST')
  if (!reply) return _swDiag(`REVAL FAIL ${pathname}`)

  const length = Number(reply.headers.get('content-length')) || 0
  const same =
    since &&
    reply.headers.get('last-modified') === since &&
    (Number(old?.headers.get('content-length')) || 0) === length
  if (same) return _swDiag(`REVAL same ${length}`)
  await cache.put(url, reply).then(
    () => _swDiag(`REVAL new ${length || '?'}`),
    () => _swDiag('REVAL putFAIL'),
  )
}

const offlinePage = () =>
  new Response(
    `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>QiravoDJ · 离线</title>
<style>
html{height:100%;background:#05060a;color:#c9d3e6;font:16px/1.9 system-ui,sans-serif;color-scheme:dark}
body{display:grid;place-content:center;min-height:100%;margin:0;padding:24px;text-align:center}
strong{color:#fff}
</style>
<p>QiravoDJ 暂处于离线状态：<br>请<strong>连一次网打开本程序</strong>以完成离线缓存，之后即可离线使用。`,
    { headers: { 'content-type': 'text/html; charset=utf-8' } },
  )
