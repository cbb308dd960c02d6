// Renders the app's pictures in public/ from their drawings. Run it by hand after a change of an SVG. Needs Debian's
// pngquant, which makes them a third of the size.
import { execFileSync } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { chromium } from 'playwright'
import { launchOptions } from './chromium.mjs'

/** Systems that cut the icon to a shape of their own get a full square and a mark that keeps clear of the edge. */
const square = (scale) =>
  `#icon-ground { rx: 0 } #icon-mark { transform: scale(${scale}); transform-origin: center }`

const pictures = [
  { name: 'icon-192', size: 192 },
  { name: 'icon-512', size: 512 },
  { name: 'icon-maskable', size: 512, style: square(0.84) },
  { name: 'icon-180', size: 180, style: square(0.94) },
  { name: 'player-ball', size: 256, drawing: 'player-ball' },
]

const browser = await chromium.launch(launchOptions)
try {
  const page = await browser.newPage()
  for (const { name, size, drawing = 'icon', style = '' } of pictures) {
    const svg = await readFile(`public/${drawing}.svg`, 'utf8')
    await page.setViewportSize({ width: size, height: size })
    await page.setContent(`<style>body { margin: 0 } svg { display: block } ${style}</style>${svg}`)
    const path = `public/${name}.png`
    await page.screenshot({ path, omitBackground: true })
    execFileSync('pngquant', [
      '--quality',
      '70-95',
      '--speed',
      '1',
      '--strip',
      '--force',
      '--output',
      path,
      path,
    ])
  }
} finally {
  await browser.close()
}
