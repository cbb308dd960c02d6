import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { playerAudio, startElement } from '../../audio/element'
import { part } from '../../core/markup'
import { startApiBase } from '../../core/server/api_base'
import { startStatus } from '../../core/status/status'
import { stored } from '../../core/store'
import { resumesNow, startAutoResume } from '../../playback/going_on/auto_resume'
import { startShellUpdate } from './shell_update'
import { _updateGo, startUpdate } from './update'
import { _verNewer } from './version'

beforeEach(() => {
  localStorage.clear()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  startStatus()
  startElement()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  localStorage.clear()
  startApiBase()
  delete window.zvAndroid
  window.__zvHotSilent = false
})
const said = () => part('#status').textContent

test.for([
  ['v9.87', 'v9.9', true],
  ['10.1', 'v9.99', true],
  ['v9.87.0', 'v9.87', false],
  ['v9.80', 'v9.87', false],
] as const)('%s is newer than %s: %s', ([a, b, newer]) => expect(_verNewer(a, b)).toBe(newer))

/** An app shell that keeps what it is asked, and a server with these packages. */
function shell(...packages: string[]) {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('ZelvoriDJ/4.2')
  const items = packages.map((name) => ({ name, size: 1 }))
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ ok: true, items }))
  const asked: string[] = []
  window.zvAndroid = {
    hotUpdate: () => void asked.push('files'),
    downloadAndInstallApk: (address) => void asked.push(new URL(address).pathname),
  }
  return asked
}

test('the silent update: once in six hours, not during a song, never from a server that a link has named', () => {
  const asked = shell()
  const start = () => {
    startShellUpdate()
    vi.advanceTimersByTime(8000)
    return asked.length
  }
  localStorage.setItem('zv_api', 'https://elsewhere.example')
  startApiBase()
  expect(start()).toBe(0)
  localStorage.removeItem('zv_api')
  startApiBase()
  const playing = vi.spyOn(playerAudio, 'paused', 'get').mockReturnValue(false)
  expect([start(), stored('zv_hot_auto_ts')]).toEqual([0, null])
  playing.mockRestore()
  expect([start(), start()]).toEqual([1, 1])
  vi.advanceTimersByTime(6 * 3600 * 1000)
  expect(start()).toBe(2)
  window._zvHotCb('file', 'app.js')
  expect(said()).toBe('')
})

test('a song that an update cuts off plays on at the next start, and only then', () => {
  shell()
  startShellUpdate()
  vi.spyOn(playerAudio, 'paused', 'get').mockReturnValue(false)
  window._zvHotCb('done')
  const next = () => {
    startAutoResume()
    return resumesNow()
  }
  expect([next(), next()]).toEqual([true, false])
})

test('what the shell says is shown; a newer app is offered, a failed update fetches the whole package', async () => {
  const asked = shell('Zelvori_DJ_v4.2.apk', 'Zelvori_DJ_v4.3.apk', 'Zelvori_DJ_v4.4.1.apk')
  startUpdate()
  startShellUpdate()
  part('#abtUpdateBtn').click()
  expect([asked, part<HTMLButtonElement>('#abtUpdateBtn').disabled]).toEqual([['files'], true])
  window._zvHotCb('same')
  await expect.poll(() => part('#abtUpdateBtn').textContent).toBe('安装 App v4.3')
  part('#abtUpdateBtn').click()
  window._zvHotCb('fail', '断了')
  expect(asked).toEqual(['files', '/dj/apk', '/dj/apk'])
  expect(said()).toBe('热更新失败：断了，改为下载安装包')
})

test('in every app shell the bar has the shell fetch the new files', async () => {
  const asked = shell()
  await _updateGo()
  expect(asked).toEqual(['files'])
})

test.for([
  ['cannot be fetched', 'app.js?v=v10.0', () => Promise.reject(new TypeError())],
  ['is a login page', '<html>', async () => new Response('<html>')],
] as const)('an update that %s leaves the player as it was', async ([, index, script]) => {
  startUpdate()
  await caches.open('zv-test')
  vi.spyOn(window, 'fetch').mockImplementation(async (address) =>
    String(address).includes('index.html') ? new Response(index) : script(),
  )
  await _updateGo('v10.0')
  expect([said(), await caches.has('zv-test')]).toEqual(['检查更新失败（网络不通？）', true])
  await caches.delete('zv-test')
})

test('the bar offers a newer release until it is put away', async () => {
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ version: 'v10.0' }))
  startUpdate()
  const bar = part('#updateBar')
  await vi.advanceTimersByTimeAsync(5000)
  await expect.poll(() => bar.checkVisibility()).toBe(true)
  expect(part('#updMsg').textContent).toContain('发现新版本 v10.0')
  part('#updClose').click()
  expect(bar.checkVisibility()).toBe(false)
})
