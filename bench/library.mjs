// The start with a library of 10,000 stored songs, and what importing a long one costs.
import { existsSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright'
import { launchOptions } from '../tools/chromium.mjs'

const MIB = 1024 ** 2
const SONGS = 10_000
const RUNS = 5

async function seed(count) {
  const open = indexedDB.open('zelvori')
  await new Promise((resolve) => {
    open.onsuccess = resolve
  })
  const library = []
  for (let from = 0; from < count; from += 500) {
    const tx = open.result.transaction(['files', 'meta'], 'readwrite')
    for (let i = from; i < from + 500; i++) {
      const name = `歌手 ${i % 300} - 歌曲 ${i}`
      const key = `${name}|${4_000_000 + i}`
      tx.objectStore('files').put(new File(['song'], `${name}.mp3`), key)
      library.push({ key, name, size: 4_000_000 + i, oid: '', opfKey: '' })
    }
    tx.objectStore('meta').put(library, 'library')
    await new Promise((resolve) => {
      tx.oncomplete = resolve
    })
  }
  open.result.close()
}

/** One restore in a quiet page: how long it takes, and its longest task. */
async function restore() {
  const tasks = [0]
  const watch = new PerformanceObserver((list) => tasks.push(...list.getEntries().map((e) => e.duration)))
  watch.observe({ type: 'longtask' })
  const start = performance.now()
  await window.measured._plRestoreLibrary()
  const time = performance.now() - start
  await new Promise((resolve) => setTimeout(resolve, 500))
  watch.disconnect()
  return { time, longest: Math.max(...tasks) }
}

/** What the browser's processes hold in memory, in MiB. */
function memory(profile) {
  let sum = 0
  for (const id of readdirSync('/proc').filter(Number)) {
    try {
      if (!readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(profile)) continue
      sum += Number(/RssAnon:\s+(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'))?.[1]) / 1024
    } catch {
      // It has ended meanwhile.
    }
  }
  return sum
}

/** Whether the database has that record. */
const stored = (key) =>
  new Promise((resolve) => {
    const open = indexedDB.open('zelvori')
    open.onsuccess = () => {
      const request = open.result.transaction('meta').objectStore('meta').getKey(key)
      request.onsuccess = () => {
        open.result.close()
        resolve(request.result !== undefined)
      }
    }
  })

/** Imports a song of that size; how far the browser's memory grows meanwhile. */
async function keep(page, profile, mib) {
  const file = join(profile, `${mib}.flac`)
  writeFileSync(file, '')
  truncateSync(file, mib * MIB)
  const before = memory(profile)
  let most = before
  const timer = setInterval(() => {
    most = Math.max(most, memory(profile))
  }, 50)
  await page.setInputFiles('#localInput', file)
  await page
    .waitForFunction(stored, `opf:${mib}|${mib * MIB}`, { timeout: 60_000, polling: 100 })
    .finally(() => {
      clearInterval(timer)
    })
  return most - before
}

export default async function library(tools) {
  // A profile of its own on the disk: a private one would keep every song in memory.
  const profile = join(tools.music, 'profile')
  const context = await chromium.launchPersistentContext(profile, { ...launchOptions, bypassCSP: true })
  try {
    const [page] = context.pages()
    const said = (text) =>
      page.waitForFunction((t) => document.getElementById('status').textContent.includes(t), text, {
        timeout: 60_000,
      })
    await page.goto(tools.address)
    await page.waitForFunction(() => '_zvLoaded' in window)
    await page.waitForTimeout(2000) // the database is open by then
    await page.evaluate(seed, SONGS)
    await page.reload()
    await said(`曲库：${SONGS} 首`)
    const shown = await page.evaluate(() => performance.now())
    await page.waitForTimeout(2000)
    await tools.load(page, 'src/storage/restore.ts')
    const runs = []
    for (let i = 0; i < RUNS; i++) runs.push(await page.evaluate(restore))

    // Only Linux tells what a process holds.
    const sizes = existsSync('/proc/self/status') ? [64, 512] : []
    const growth = []
    for (const mib of sizes) growth.push(await keep(page, profile, mib))
    return [
      [`from the address to the list of ${SONGS} songs`, shown, 'ms'],
      ['of it, the restore', tools.quantile(runs.map(({ time }) => time)), 'ms', '1000'],
      ['its longest task', tools.quantile(runs.map(({ longest }) => longest)), 'ms', '50'],
      ...sizes.map((mib, i) => [`memory to import a song of ${mib} MiB`, growth[i], 'MiB', 'all alike']),
    ]
  } finally {
    await context.close()
  }
}
