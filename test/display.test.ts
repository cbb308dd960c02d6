import { chromium } from 'playwright'
import { expect, inject, onTestFinished, test } from 'vitest'
import { launchOptions } from '../tools/chromium.mjs'

test('a window that moves to another display keeps its size, and the picture becomes as sharp as that', async () => {
  const browser = await chromium.launch(launchOptions)
  onTestFinished(() => browser.close())
  const page = await browser.newPage({ viewport: null })
  const devtools = await page.context().newCDPSession(page)
  const moveTo = (deviceScaleFactor: number) =>
    devtools.send('Emulation.setDeviceMetricsOverride', {
      width: 800,
      height: 600,
      deviceScaleFactor,
      mobile: false,
    })
  await moveTo(1)
  await page.goto(inject('address'))
  for (const ratio of [1, 2, 1.25, 1]) {
    await moveTo(ratio)
    await expect.poll(() => page.evaluate('c.width')).toBe(800 * ratio)
  }
})
