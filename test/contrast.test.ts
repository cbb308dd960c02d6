import { chromium } from 'playwright'
import { expect, inject, onTestFinished, test } from 'vitest'
import { launchOptions } from '../tools/chromium.mjs'
import { PANELS } from './panels'
import { tone } from './tone'

// Contrast themes of the system paint every ground alike, except where the page names one of their colours.

test('a contrast theme shows what is chosen in every panel', async () => {
  const browser = await chromium.launch(launchOptions)
  onTestFinished(() => browser.close())
  const viewport = { width: 600, height: 500 }
  const page = await browser.newPage({ viewport, forcedColors: 'active', reducedMotion: 'reduce' })
  await page.goto(inject('address'))
  const buffer = Buffer.from(await tone('a', 20).arrayBuffer())
  await page.setInputFiles('#localInput', { name: '甲.wav', mimeType: 'audio/wav', buffer })
  await expect.poll(() => page.textContent('.mb-mid .mb-nm')).toBe('甲')

  const grounds: Record<string, string> = {}
  for (const [openers, place] of PANELS) {
    for (const opener of openers.split(', ')) await page.dispatchEvent(opener, 'click')
    await page.waitForSelector(place)
    const found = await page.evaluate((place) => {
      const chosen = [...document.querySelectorAll(`${place} :is(.on, .active, .cur):is(button, [role])`)]
      const name = (el: Element) => `${place} ${el.id} ${el.className} ${el.textContent?.trim()}`
      const seen = chosen.filter((el) => el.checkVisibility())
      const all = seen.map((el) => [name(el), getComputedStyle(el).backgroundColor])
      while (window._gbStepBack?.());
      return Object.fromEntries(all.filter(([, ground]) => ground !== 'rgba(0, 0, 0, 0)'))
    }, place)
    Object.assign(grounds, found)
  }
  const highlight = await page.evaluate(() => {
    document.body.style.outlineColor = 'Highlight'
    return getComputedStyle(document.body).outlineColor
  })
  expect(Object.keys(grounds).length).toBeGreaterThan(9)
  expect(Object.entries(grounds).filter(([, ground]) => ground !== highlight)).toEqual([])
})
