import { type Browser, chromium } from 'playwright'
import { afterAll, beforeAll, expect, inject, test } from 'vitest'
import { launchOptions } from '../tools/chromium.mjs'

let browser: Browser
beforeAll(async () => {
  browser = await chromium.launch(launchOptions)
})
afterAll(() => browser.close())

const phone = 'Mozilla/5.0 (Linux; Android 14) ZelvoriDJ/9'
const car = 'Mozilla/5.0 (Linux; Android 11) ZelvoriCar/3'
const television = 'Mozilla/5.0 (Linux; Android 9; AFTMM) ZelvoriTV/2'
const on = { zv_spectrum_on: '1' }

test.for<[string, string | undefined, Record<string, string>, string, boolean]>([
  ['a desktop', undefined, {}, 'rt', false],
  ['a phone', phone, on, 'rt', true],
  ['a phone that chose', phone, { ...on, zv_spec_src: 'decode' }, 'decode', true],
  ['a car that chose', car, { zv_spec_src: 'decode' }, 'rt', false],
  ["a television's first start", television, on, 'decode', false],
  ['a television that chose', television, { ...on, zv_tv_lite_v1: '1' }, 'decode', true],
  ['a slow device', undefined, { ...on, zv_lite_live: '1' }, 'rt', false],
])('%s starts with its own spectrum', async ([, userAgent, kept, source, wave]) => {
  const page = await browser.newPage(userAgent ? { userAgent } : {})
  await page.addInitScript((items) => {
    for (const [key, value] of Object.entries(items)) localStorage.setItem(key, value)
  }, kept)
  await page.goto(inject('address'))
  await page.waitForFunction(() => '_zvLoaded' in window)
  const found = await page.evaluate(() => [
    window.ZV_DIAGNOSTICS().specSource,
    document.getElementById('spectrumBtn')?.ariaChecked === 'true',
  ])
  expect(found).toEqual([source, wave])
  await page.close()
})
