import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { idbGet, idbPut, openDatabase } from '../core/db/db'
import { restoreKept } from '../core/db/kept'
import { _accLoggedIn, _accName, _accSetName, _accSetToken, _accToken } from '../core/server/account'
import { startApiBase } from '../core/server/api_base'
import { ask } from '../core/server/ask'
import { _accAuth, _accReflect, accountSaid, logOut, startAccountSession } from './account_session'

/** What the service answers to the next questions, and when. */
let answer: () => Promise<Response> | Response
const asked = vi.fn()
let said = ''
let last: Response | undefined

beforeAll(() => {
  startApiBase()
  accountSaid.on((text) => {
    said = text
  })
  vi.spyOn(window, 'fetch').mockImplementation(async (url, init) => {
    if (!String(url).includes('/api/account/')) throw new TypeError('offline')
    asked(String(url).split('/').pop(), new Headers(init?.headers).get('authorization'))
    last = await answer()
    return last
  })
})
beforeEach(() => {
  asked.mockClear()
  last = undefined
  localStorage.clear()
  _accSetToken('old')
  _accSetName('小明')
})
/** The next answer was read and acted upon: a later one was, too. */
const settled = async () => {
  await expect.poll(() => last?.bodyUsed).toBe(true)
  await ask(() => Promise.resolve(new Response('{}')), 'GET /api/health')
  await new Promise((resolve) => setTimeout(resolve))
}

test.for([
  ['in trouble', 503, '{"ok":false,"error":"维护中"}', true],
  ['busy', 429, '{"ok":false}', true],
  ['a page of the hotel', 200, '<html>', true],
  ['refusing', 401, '{"ok":false,"error":"x"}', false],
] as const)('a service that is %s', async ([, status, body, stays]) => {
  answer = () => new Response(body, { status })
  _accReflect()
  await settled()
  // Without the name the libraries would send no songs.
  expect([_accLoggedIn(), _accName()]).toEqual([stays, '小明'])
  expect(said.startsWith('⚠ 登录已过期')).toBe(!stays)
})

test('an answer for an old login changes nothing in the new one', async () => {
  let late = (_: Response) => {}
  answer = () =>
    new Promise((resolve) => {
      late = resolve
    })
  _accReflect()
  const me = late
  logOut()
  expect(asked.mock.lastCall).toEqual(['logout', 'Bearer old'])
  _accSetToken('new')
  me(Response.json({ ok: false }, { status: 401 }))
  await settled()
  expect([_accToken(), _accName()]).toEqual(['new', ''])
})

test('a login stores the name at once; a refusal is told', async () => {
  logOut()
  answer = () => Response.json({ ok: false, error: '密码不对' }, { status: 401 })
  expect([await _accAuth('login', { name: '小红', password: 'x' }), said]).toEqual([false, '⚠ 密码不对'])
  answer = () => Response.json({ ok: true, token: 't' })
  const done = _accAuth('login', { name: '小红', password: 'x' })
  await expect.poll(() => [_accToken(), _accName()]).toEqual(['t', '小红'])
  expect(await done).toBe(true)
})

test('a login comes back from its copy when the small storage was cleared, but not after a logout', async () => {
  answer = () => Response.json({ ok: true, user: { name: '小明' } })
  await openDatabase()
  await Promise.all([idbPut('meta', 'acc_token', 'kept'), idbPut('meta', 'acc_name', '小明')])
  // Another page's life: this one has logged nobody out.
  localStorage.clear()
  const started = startAccountSession()
  // Not before it is known again whose records are here.
  for (let i = 0; i < 10; i++) await idbGet('meta', 'acc_token')
  expect(_accToken()).toBe('')
  await restoreKept()
  await started
  expect([_accToken(), _accName()]).toEqual(['kept', '小明'])

  // The database opens after a logout.
  logOut()
  await Promise.all([idbPut('meta', 'acc_token', 'kept'), idbPut('meta', 'acc_at', '1')])
  await startAccountSession()
  expect([_accToken(), await idbGet('meta', 'acc_token')]).toEqual(['', undefined])
})

test('a browser that was killed soon after a login knows it, and no longer the one before', async () => {
  const before = { ...localStorage }
  for (const next of ['new', '']) {
    answer = () => Response.json({ ok: true })
    logOut()
    if (next) {
      _accSetToken(next)
      _accSetName('小红')
    }
    const name = next && '小红'
    // The small storage of a moment ago; the service has ended that login.
    for (const key of Object.keys(before)) localStorage.setItem(key, before[key])
    answer = () => Response.json({ ok: !!next && asked.mock.lastCall?.[1] === 'Bearer new' }, { status: 401 })
    await startAccountSession()
    await settled()
    expect([_accToken(), _accName(), (await idbGet('meta', 'acc_token')) ?? '']).toEqual([next, name, next])
  }
})
