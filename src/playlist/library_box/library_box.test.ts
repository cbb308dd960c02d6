import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { hooks } from '../../core/hooks'
import { part } from '../../core/markup'
import { _accSetToken } from '../../core/server/account'
import { startApiBase } from '../../core/server/api_base'
import { startStatus } from '../../core/status/status'
import { _libApplyActive, LIB_ACTIVE, LIBS, settleOfficial } from '../../online/registry'
import { _plSheetShowCode, _plSheetShowLibs, startLibrarySheet } from '../library_sheet/library_sheet'
import { _plQueryRaw, setQuery } from '../list_state'
import { startLibraryBox } from './library_box'

let reply: () => Response
beforeEach(() => {
  localStorage.clear()
  vi.spyOn(window, 'fetch').mockImplementation(async (url) => {
    if (String(url).includes('/pair/resolve')) return reply()
    throw new TypeError('offline')
  })
  startApiBase()
  startStatus()
  startLibrarySheet()
  startLibraryBox()
  settleOfficial('https://songs')
  _libApplyActive()
})

const status = () => part('#status').textContent
const type = async (text: string) => {
  await userEvent.fill(part('#onlineApiInput'), text)
  await userEvent.keyboard('{Enter}')
}
const names = () => [...document.querySelectorAll('.pl-lib-name')].map((el) => el.textContent)
const press = (act: string) => part(`.pl-lib.on [data-act=${act}]`).click()

test('a code, however it is written, connects its library; it can be named and removed', async () => {
  hooks.openAccountPanel = vi.fn()
  _plSheetShowCode(0)
  await type('12 345')
  expect(status()).toBe('⚠️ 请输入 6 位曲库码')
  await type('123-456')
  expect(hooks.openAccountPanel).toHaveBeenCalledOnce()

  _accSetToken('t')
  reply = () => Response.json({ ok: false, error: '<b>没有</b>' }, { status: 404 })
  await type('123-456')
  await expect.poll(() => status()).toBe('⚠️ <b>没有</b>')
  reply = () => Response.json({ ok: true, url: 'https://home/' })
  setQuery('a song of the other library')
  await type('123 456')
  await expect.poll(() => [status(), LIB_ACTIVE]).toEqual(['● 已连接「第三方曲库」', 'p:123456'])
  expect(_plQueryRaw).toBe('')

  _plSheetShowLibs()
  expect(names()).toEqual(['官方曲库', '✓ 第三方曲库'])
  press('name')
  await userEvent.keyboard('<i>家</i>{Escape}')
  expect(names()).toEqual(['官方曲库', '✓ 第三方曲库'])
  press('name')
  await userEvent.keyboard('<i>家</i>{Enter}')
  expect([names()[1], status()]).toEqual(['✓ <i>家</i>', '✓ 曲库已改名为「<i>家</i>」'])

  press('delete')
  expect(LIBS).toHaveLength(2)
  part('.zv-dialog .btn').click()
  expect([names(), LIB_ACTIVE]).toEqual([['✓ 官方曲库'], 'official'])
})
