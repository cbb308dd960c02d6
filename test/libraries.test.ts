import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import type { PairState } from '../protocol/account'
import { launchOptions } from '../tools/chromium.mjs'
import { startServer } from './instance'
import { logIn } from './log_in'
import { tone } from './tone'

test("a six-digit code leads to somebody's own library, and its songs play", async () => {
  const official = await startServer()
  const home = await startServer(['--role', 'library', '--official', official.base])
  const account = { name: '小明同学', password: 'secret' }
  await official.ask('/api/account/register', account)
  const { code = '' } = (await home.ask<PairState>('/api/pair/login', account)).value
  mkdirSync(home.music, { recursive: true })
  writeFileSync(join(home.music, '家里的歌.wav'), new Uint8Array(await tone('song', 30).arrayBuffer()))

  const browser = await chromium.launch(launchOptions)
  onTestFinished(() => browser.close())
  const page = await browser.newPage({ viewport: { width: 1280, height: 720 } })
  await logIn(page, official.address, account)

  await page.click('#plNetMenu')
  await page.click('#plTileCode')
  await page.fill('#onlineApiInput', `${code.slice(0, 3)} ${code.slice(3)}`)
  await page.keyboard.press('Enter')
  const song = page.locator('.pl-item', { hasText: '家里的歌' })
  await song.waitFor()
  await page.click('#plSheetClose')
  await song.click()
  await page.waitForFunction(() => (document.querySelector('audio')?.currentTime ?? 0) > 0.5)
  expect(await page.evaluate(() => document.querySelector('audio')?.src)).toContain(new URL(home.base).port)
})
