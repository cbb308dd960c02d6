import { expect, test, vi } from 'vitest'
import { _accSetName, _accSetToken, startAccount } from '../core/server/account'
import { startApiBase } from '../core/server/api_base'
import { _onlineBaseReady, startBases } from './bases'
import { _dataFetch, _dataUrl } from './channels'
import { LIBS } from './registry'

test("the official library is where the account's own server says, whatever is stored", async () => {
  localStorage.clear()
  const stranger = 'https://stranger'
  localStorage.zv_online_base = stranger
  const official = { id: 'official', name: '', url: stranger, official: true }
  localStorage.zv_libs_v1 = JSON.stringify({ libs: [official], active: 'official', connected: ['official'] })
  let config: (() => Response) | undefined
  const asked: string[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (url) => {
    asked.push(String(url))
    if (config && String(url).endsWith('/api/online/config')) return config()
    throw new TypeError('offline')
  })
  const where = async (base?: string) => {
    config = base === undefined ? undefined : () => Response.json({ ok: true, base })
    startApiBase()
    startAccount()
    await _onlineBaseReady(true)
    return _dataUrl('')
  }
  startBases()
  _accSetToken('secret')
  _accSetName('小明')

  expect(await where()).toBe(location.origin)
  expect(await where('https://songs')).toBe('https://songs')
  // As it was, while nobody answers; but no longer than the server says so.
  expect(await where()).toBe('https://songs')
  expect(await where('')).toBe(location.origin)
  await _dataFetch('/api/state').catch(() => {})
  expect(LIBS.filter((lib) => lib.official).map(({ url }) => url)).toEqual([location.origin])
  expect(asked.filter((url) => url.startsWith(stranger))).toEqual([])
})
