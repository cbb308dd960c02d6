// Prints how fast the built player is. Each file in bench/ measures one thing and returns rows of what, value, unit
// and, where one is set, the goal. `npm run bench -- bands` runs only the files whose names hold that word.
import './setup.mjs'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { launchOptions, chromium as program } from './chromium.mjs'
import { serve } from './serve.mjs'

const { build } = await import('./build.mjs')
const esbuild = await import('esbuild')
const { chromium } = await import('playwright')

if (!program) {
  console.error('This needs Chromium. Install it, or name its program in CHROMIUM.')
  process.exit(1)
}
const words = process.argv.slice(2)
const names = readdirSync('bench').filter(
  (name) => !words.length || words.some((word) => name.includes(word)),
)

const out = mkdtempSync(resolve('node_modules/.bench-build-'))
const data = mkdtempSync(join(tmpdir(), 'qiravo-bench-'))
await build(out)
const { server, address } = serve(join(out, 'server.mjs'), data)
const browser = await chromium.launch(launchOptions)

/** Minutes until a measurement that does not come is given up. */
const PATIENCE = 10

/** What a measurement is given. */
const tools = {
  browser,
  address: await address,
  /** Its script, for servers of a measurement's own. */
  server: join(out, 'server.mjs'),
  /** The server's folder of songs. */
  music: join(data, 'music'),

  /** A profile in which pages can tell more than tenths of a millisecond: browsers allow that to isolated pages only.
   *  `body` replaces the player's page. */
  async isolated(options, body) {
    // The page's policy would keep out what is measured in it.
    const context = await browser.newContext({ bypassCSP: true, ...options })
    await context.route(
      (url) => url.pathname === '/',
      async (route) => {
        const response = await route.fetch()
        const headers = {
          ...response.headers(),
          'cross-origin-opener-policy': 'same-origin',
          'cross-origin-embedder-policy': 'credentialless',
        }
        await route.fulfill({ response, headers, body })
      },
    )
    return context
  },

  /** The player, running, in a profile of its own. Close `page.context()` when done. */
  async visit(options) {
    const context = await tools.isolated(options)
    const page = await context.newPage()
    await page.goto(tools.address)
    await page.waitForFunction(() => '_zvLoaded' in window)
    return page
  },

  /** Gives the page modules of src/, with a state of their own, as `window.measured`. */
  async load(page, ...files) {
    const { outputFiles } = await esbuild.build({
      stdin: { contents: files.map((file) => `export * from './${file}'`).join('\n'), resolveDir: '.' },
      bundle: true,
      minify: true,
      write: false,
      format: 'iife',
      globalName: 'measured',
      target: 'es2020',
      define: { VERSION: '"bench"' },
    })
    await page.addScriptTag({ content: outputFiles[0].text })
  },

  /** The value below which that share of all lies. */
  quantile: (values, share = 0.5) => values.sort((a, b) => a - b)[Math.floor((values.length - 1) * share)],
}

try {
  for (const name of names) {
    try {
      const { default: measure } = await import(resolve('bench', name))
      let timer
      const late = new Promise((_, reject) => {
        timer = setTimeout(reject, PATIENCE * 60_000, new Error(`gave up after ${PATIENCE} minutes`))
      })
      const rows = await Promise.race([measure(tools), late]).finally(() => clearTimeout(timer))
      for (const [what, value, unit, goal] of rows) {
        const digits = value < 100 ? value.toPrecision(3) : value.toFixed()
        const figure = `${digits.padStart(9)} ${unit}`
        console.log(`${figure.padEnd(16)} ${what}${goal ? ` (goal: ${goal})` : ''}`)
      }
    } catch (error) {
      console.log(`${'–'.padStart(9).padEnd(16)} ${name}: ${error.message.split('\n')[0]}`)
      // What was given up must not slow the next one down.
      await Promise.all(browser.contexts().map((context) => context.close()))
    }
  }
} finally {
  await browser.close()
  server.kill()
  await once(server, 'exit')
  for (const dir of [out, data]) rmSync(dir, { recursive: true, force: true })
}
// What was given up may still hold a browser of its own.
process.exit()
