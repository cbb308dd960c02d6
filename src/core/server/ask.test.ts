import { expect, test, vi } from 'vitest'
import { ask, serverAt } from './ask'

test('a request goes out as it was meant, and ends when nobody needs its answer', async () => {
  const asked: [string, RequestInit][] = []
  const server = serverAt('https://songs')
  vi.spyOn(window, 'fetch').mockImplementation((url, options = {}) => {
    asked.push([String(url), options])
    if (asked.length < 3) return Promise.resolve(new Response('<html>', { status: 502 }))
    return new Promise((_, reject) => {
      options.signal?.addEventListener('abort', () => reject(options.signal?.reason))
    })
  })

  const answer = await ask(server, 'GET /api/locks', { query: { k: 'A & B|5' } })
  expect(answer).toEqual({ ok: false, status: 502, value: null })
  const body = new Blob(['sound'])
  await ask(server, 'POST /api/online/upload', { query: { name: 'é' }, body, ms: Infinity })
  expect(asked.map(([url]) => url)).toEqual([
    'https://songs/api/locks?k=A%20%26%20B%7C5',
    'https://songs/api/online/upload?name=%C3%A9',
  ])
  expect(asked[1]?.[1]).toMatchObject({ method: 'POST', body })

  const caller = new AbortController()
  const late = ask(server, 'GET /api/state', { signal: caller.signal })
  caller.abort()
  await expect(late).rejects.toThrow(expect.objectContaining({ name: 'AbortError' }))
})

test('an answer of a few kilobytes that unpacks to millions of values is not read', async () => {
  const answers = (items: string) => () => Promise.resolve(new Response(`{"ok":true,"items":[${items}]}`))
  const list = (items: string) => ask(answers(items), 'GET /api/online/list')
  expect((await list('{"name":"[1,2]"}')).value?.items).toEqual([{ name: '[1,2]' }])
  for (const items of [
    `${'[],'.repeat(2e6)}0`,
    `"${'x'.repeat(41 << 20)}"`,
    '['.repeat(101) + ']'.repeat(101),
  ])
    await expect(list(items)).rejects.toThrow('文件太大')
})
