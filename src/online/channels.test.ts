import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { _accSetName, _accSetToken } from '../core/server/account'
import { startApiBase } from '../core/server/api_base'
import { _onlineBaseReady, libraryLinked, startBases } from './bases'
import { _dataFetch, _dataUrl, _onlineUrl, _onlineUrlFor, _zvPlayUrl } from './channels'
import { _libApplyActive, _libConnect, _libUpsert } from './registry'

const me = 'acc=%E5%B0%8F%E6%98%8E'
const HOME = 'http://home:8148'
/** Resolves the health of the direct way, which is slow to answer. */
let direct: (reply: Response) => void
const asked: [string, Headers][] = []

beforeAll(() => {
  localStorage.clear()
  const replies: Record<string, unknown> = {
    [`${location.origin}/api/health`]: { mediaBase: 'https://media/', mediaBaseDirect: 'http://direct:8000' },
    [`${location.origin}/api/online/config`]: { ok: true, base: 'https://songs' },
  }
  vi.spyOn(window, 'fetch').mockImplementation(async (url, init) => {
    asked.push([String(url), new Headers(init?.headers)])
    if (url === 'http://direct:8000/api/health')
      return new Promise((resolve) => {
        direct = resolve
      })
    const reply = replies[String(url)]
    return reply ? Response.json(reply) : new Response('', { status: 404 })
  })
  startApiBase()
  startBases()
})
beforeEach(() => _accSetName('小明'))

test('addresses of connected libraries carry the present name and no other', async () => {
  await _onlineBaseReady()
  expect(_onlineUrl('/api/online/list')).toBe(`https://songs/api/online/list?${me}`)
  const song = `${HOME}/api/online/file?id=a%20b`
  const home = _libUpsert(HOME)?.id as string
  expect(_zvPlayUrl(`${song}&${me}`)).toBe(song)
  _libConnect(home)
  const urls = [
    ['blob:x', 'blob:x'],
    ['/localstream/x', '/localstream/x'],
    [song, `${song}&${me}`],
    [`${song}&${me}`, `${song}&${me}`],
    [`${HOME}/api/f?acc=other&id=1`, `${HOME}/api/f?id=1&${me}`],
  ] as const
  for (const [from, to] of urls) expect(_zvPlayUrl(from)).toBe(to)
  _accSetName('')
  expect(_zvPlayUrl(`${song}&acc=other`)).toBe(song)
})

test('the direct way to the songs counts while nobody knows better, then only if it answers', async () => {
  const song = 'https://media/api/online/file?id=1'
  expect(_zvPlayUrl(song)).toBe(`http://direct:8000/api/online/file?id=1&${me}`)
  direct(new Response('', { status: 502 }))
  await expect.poll(() => _zvPlayUrl(song)).toBe(`${song}&${me}`)
})

test('songs come from their own library, and the login goes to none but the official service', async () => {
  const home = _libUpsert(HOME)?.id as string
  _libConnect(home)
  _libApplyActive()
  expect(_onlineUrl('/api/x')).toBe(`${HOME}/api/x?${me}`)
  const official = `https://songs/api/x?${me}`
  const songs = [
    [{ lib: home }, `${HOME}/api/x?${me}`],
    [{ _lib: 'official', url: 'https://old/1' }, official],
    [{ lib: 'removed', url: 'https://gone/1' }, `https://gone/api/x`],
    [{}, `${HOME}/api/x?${me}`],
  ] as const
  for (const [song, url] of songs) expect(_onlineUrlFor(song, '/api/x')).toBe(url)
  _accSetToken('secret')
  expect(_dataUrl('/api/state')).toBe('https://songs/api/state')
  await _dataFetch('/api/state')
  expect(asked.filter(([, headers]) => headers.has('authorization')).map(([url]) => url)).toEqual([
    'https://songs/api/state',
  ])
})

test("a link to a stranger's library is asked about; it hears nothing before", async () => {
  const { href } = location
  const known = _libUpsert('http://friend:8148')?.id as string
  _libConnect(known)
  _libConnect('official')
  const linked: string[] = []
  const off = libraryLinked.on((url) => linked.push(url))
  for (const url of ['http://friend:8148', 'https://stranger']) {
    history.replaceState(null, '', `?online=${url}/`)
    await _onlineBaseReady(true)
  }
  off()
  history.replaceState(null, '', href)
  expect(linked).toEqual(['https://stranger'])
  expect(_onlineUrl('/api/online/list')).toContain('http://friend:8148')
  expect(asked.filter(([url]) => url.includes('stranger'))).toEqual([])
})
