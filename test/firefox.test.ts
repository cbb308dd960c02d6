import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, inject, onTestFinished, test } from 'vitest'
import { WebSocket } from 'ws'
import { tone } from './tone'

const PREFS = `
  // A plain address, as in a house: the name leads to this machine, and is not secure.
  user_pref("network.dns.localDomains", "house.test");
  // Firefox plays nothing without a sound card, and brings one for tests.
  user_pref("media.cubeb.force_mock_context", true);
`

const firefox = ['firefox-esr', 'firefox'].find((name) => !spawnSync(name, ['--version']).error)
if (!firefox) console.log('Left out: Firefox is not on this machine.')

/** A new Firefox whose profile and files are in `home`, with the player in it. */
async function open(home: string) {
  const args = ['--headless', '--no-remote', '--profile', home, '--remote-debugging-port', '0']
  const env = { ...process.env, HOME: home, TMPDIR: home }
  const browser = spawn(firefox as string, args, { env, stdio: ['ignore', 'ignore', 'pipe'] })
  const ended = once(browser, 'exit')
  const close = async () => {
    browser.kill()
    await ended
  }
  onTestFinished(close)
  const address = await new Promise((listens, fails) => {
    let said = ''
    browser.stderr.on('data', (text) => {
      said += text
      const [url] = /ws:\S+(?=\s)/.exec(said) ?? []
      if (url) listens(url)
    })
    ended.then(() => fails(new Error(said)))
  })
  const line = new WebSocket(`${address}/session`)
  await once(line, 'open')
  async function send(method: string, params: object) {
    line.send(JSON.stringify({ id: 1, method, params }))
    const [answer] = await once(line, 'message')
    const { result, message } = JSON.parse(answer)
    if (!result) throw new Error(message)
    return result
  }
  await send('session.new', { capabilities: {} })
  const [{ context }] = (await send('browsingContext.getTree', {})).contexts
  /** For the page, the user has just touched it. */
  async function run(expression: string) {
    const how = { target: { context }, awaitPromise: false, userActivation: true }
    const { result, exceptionDetails } = await send('script.evaluate', { expression, ...how })
    if (exceptionDetails) throw new Error(exceptionDetails.text)
    return result
  }
  const ask = async (expression: string) => (await run(expression)).value
  const choose = async (files: string[]) =>
    send('input.setFiles', { context, element: await run('localInput'), files })

  const url = inject('localhost').replace('localhost', 'house.test')
  await send('browsingContext.navigate', { context, url, wait: 'complete' })
  await expect.poll(() => ask("'_zvLoaded' in window")).toBe(true)
  return { ask, choose, close }
}

test.runIf(firefox)('Firefox: imported songs play, and are there after a new start', async () => {
  const home = mkdtempSync(join(tmpdir(), 'qiravo-firefox-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  writeFileSync(join(home, 'user.js'), PREFS)
  const songs = [60, 90].map(async (seconds) => {
    const file = join(home, `${seconds}.wav`)
    writeFileSync(file, new Uint8Array(await tone('', seconds).arrayBuffer()))
    return file
  })

  const first = await open(home)
  expect(await first.ask('isSecureContext')).toBe(false)
  await first.ask(`said = ''
    new MutationObserver(([{ target }]) => { said += target.textContent })
      .observe(document.getElementById('status'), { childList: true })`)
  await first.choose(await Promise.all(songs))
  await expect.poll(() => first.ask('said')).toContain('已保存 2 首')
  const heard = 'playerAudio.currentTime > 0.5 && playerAudio.duration'
  await expect.poll(() => first.ask(heard)).toBe(60)
  await first.ask('mbNext.click()')
  await expect.poll(() => first.ask(heard)).toBe(90)
  await first.close()

  const second = await open(home)
  await second.ask('ppPlay.click()')
  await expect.poll(() => second.ask(heard)).toBe(90)
  await second.ask('mbNext.click()')
  await expect.poll(() => second.ask(heard)).toBe(60)
})
