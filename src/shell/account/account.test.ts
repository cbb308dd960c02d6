import { beforeAll, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { startElement } from '../../audio/element'
import { openLayers } from '../../core/layers'
import { part } from '../../core/markup'
import { _accName, _accToken } from '../../core/server/account'
import { startApiBase } from '../../core/server/api_base'
import { _plTab } from '../../playlist/list_state'
import { panelOpen, startPanel } from '../../playlist/panel/panel'
import { startRender } from '../../playlist/render'
import { startKeys } from '../keys'
import { _openAccountPanel, startAccountPanel } from './account'

const sent: [string, unknown][] = []
beforeAll(() => {
  localStorage.clear()
  vi.spyOn(window, 'fetch').mockImplementation(async (url, init) => {
    // An address with account/login in it gives 'login'; one without such a part fails like a lost
    // network.
    const action = /account\/(\w+)/.exec(String(url))?.[1]
    if (!action) throw new TypeError('offline')
    // Calls without a body are answered but not recorded, so pop() finds the last one that sent
    // data.
    if (init?.body) sent.push([action, JSON.parse(String(init.body))])
    return Response.json({ ok: true, token: `after ${action}`, user: { name: '小明' } })
  })
})

const message = () => part('#accMsg').textContent

test('login, another password, logout', async () => {
  startApiBase()
  startElement()
  startRender()
  startPanel()
  startKeys()
  startAccountPanel()
  _openAccountPanel('', true)
  // The focus comes from a timer, hence the polling.
  await expect.poll(() => document.activeElement?.id).toBe('accName')
  await userEvent.keyboard('{Enter}')
  expect(message()).toBe('⚠ 请先填用户名与密码')
  // Typing takes the warning away. The spaces around the name must be gone from the request, those
  // around the password must stay.
  await userEvent.keyboard(' 小明 ')
  expect(message()).toBe('')
  await userEvent.fill(part('#accPw'), ' secret ')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => openLayers()).not.toContain('accFloat')
  expect([sent.pop(), _accToken(), _accName()]).toEqual([
    ['login', { name: '小明', password: ' secret ' }],
    'after login',
    '小明',
  ])
  // Back where the user came from.
  expect([panelOpen(), _plTab, part('#accRowUser').textContent]).toEqual([true, 'online', '已登录 · 小明'])

  _openAccountPanel()
  part('#accPwChangeBtn').click()
  await userEvent.keyboard('one')
  await userEvent.fill(part('#accPwNew'), 'two two')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => message()).toMatch(/^✅ 密码已更新/)
  expect([sent.pop(), _accToken()]).toEqual([['passwd', { old: 'one', new: 'two two' }], 'after passwd'])

  part('#accLogoutBtn').click()
  expect([message(), _accToken(), part('#accBoxGuest').hidden]).toEqual(['已退出（回到未登录）', '', false])
  await userEvent.keyboard('{Escape}')
  // Escape closes the card alone; the song panel that the login led to is still open.
  expect(openLayers()).toEqual(['playerPanel'])

  // Whoever is quick types on where he has begun.
  _openAccountPanel()
  part('#accPw').focus()
  // Both timers wait 80 ms, and of equal ones the first set runs first.
  await new Promise((resolve) => setTimeout(resolve, 80)) // after the card's own timer
  expect(document.activeElement?.id).toBe('accPw')
})
