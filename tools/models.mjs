// Makes the 3D figures in public/models/. Run it by hand after a change in tools/models/.
import { mkdir, writeFile } from 'node:fs/promises'
import { chromium } from 'playwright'
import { launchOptions } from './chromium.mjs'
import { car } from './models/car.mjs'
import { glb } from './models/glb.mjs'
import { people } from './models/people.mjs'

const SIDE = 1024
const CELL = SIDE / 4

const browser = await chromium.launch(launchOptions)
try {
  await mkdir('public/models', { recursive: true })
  const page = await browser.newPage({ viewport: { width: SIDE, height: SIDE } })
  for (const { cells, ...figure } of [...people, car]) {
    const drawn = cells.map((cell, i) => {
      const at = `x="${(i % 4) * CELL}" y="${Math.floor(i / 4) * CELL}"`
      return `<svg ${at} width="${CELL}" height="${CELL}" viewBox="0 0 256 256">${cell}</svg>`
    })
    await page.setContent(
      `<style>body{margin:0}svg{display:block}</style><svg width="${SIDE}" height="${SIDE}">${drawn.join('')}</svg>`,
    )
    const picture = await page.screenshot({ type: 'jpeg', quality: 88 })
    const file = glb({ ...figure, picture })
    await writeFile(`public/models/${figure.name}.glb`, file)
    const triangles = figure.parts.reduce((sum, { solid }) => sum + solid.idx.length / 3, 0)
    console.log(`${figure.name}: ${triangles} triangles, ${Math.round(file.length / 1024)} KiB`)
  }
} finally {
  await browser.close()
}
