// The song list with 10,000 songs: opening it, drawing it anew, scrolling it, searching in it.
const SONGS = 10_000

/** Stores the songs as the page does, without their bytes. */
async function store(count) {
  // Runs inside the page, so it can use nothing from this module but its argument. No version is
  // given: the database opens as the page made it, and `meta` must already exist.
  const db = await new Promise((resolve) => {
    const request = indexedDB.open('zelvori')
    request.onsuccess = () => resolve(request.result)
  })
  // Titles of any of the 3,755 commonest characters.
  let seed = 7
  // A fixed seed gives the same titles in each run. Products stay below 2^53, so they are exact: 7
  // becomes 337897, and `random(39)` then gives 1.
  const random = (n) => {
    seed = (seed * 48271) % 2147483647
    return seed % n
  }
  // Lead bytes run from 0xb0 to 0xd6, trail bytes from 0xa1 to 0xfe.
  const sign = () => new TextDecoder('gbk').decode(new Uint8Array([0xb0 + random(39), 0xa1 + random(94)]))
  const title = () => Array.from({ length: 3 + random(5) }, sign).join('')
  const songs = Array.from({ length: count }, (_, i) => {
    // Each fourth song shares one Latin title; the index keeps keys apart, as in `Night Train
    // 4|1000004`, whose last part equals the size.
    const key = `${i % 4 ? title() : 'Night Train'} ${i}|${1e6 + i}`
    return { key, size: 1e6 + i, opfKey: key }
  })
  const change = db.transaction('meta', 'readwrite')
  change.objectStore('meta').put(songs, 'library')
  // Only a completed transaction is sure to be there for the reload that follows.
  await new Promise((resolve) => {
    change.oncomplete = resolve
  })
  db.close()
}

/** Each returns its times in milliseconds. */
const measures = {
  async open() {
    const times = []
    for (let i = 0; i < 10; i++) {
      const start = performance.now()
      document.getElementById('mbPl').click()
      await window.painted()
      times.push(performance.now() - start)
      // Undoes the first click outside the timed span, so that the next round starts from the same
      // state.
      document.getElementById('mbPl').click()
      await new Promise((resolve) => setTimeout(resolve, 400))
    }
    // One click more than the pairs above: the list stays open for the measures that follow.
    document.getElementById('mbPl').click()
    return times
  },
  async draw() {
    const times = []
    for (let i = 0; i < 30; i++) {
      const start = performance.now()
      document.getElementById('ppMode').click() // moves the mark of the next song
      // Asking for the box forces style and layout now, so their cost falls within the time, but
      // painting does not.
      document.getElementById('plList').getBoundingClientRect()
      times.push(performance.now() - start)
      await window.painted()
    }
    return times
  },
  async scroll() {
    const times = []
    let last = performance.now()
    for (let i = 0; i < 120; i++) {
      document.getElementById('plList').scrollTop += 60
      await new Promise(requestAnimationFrame)
      // The interval between frames, waiting included: on a 60 Hz screen a smooth scroll gives
      // about 16.7, not less.
      times.push(performance.now() - last)
      last = performance.now()
    }
    return times
  },
  /** What happens at once with each letter, and what happens after it. */
  async find() {
    const field = document.getElementById('plSearchInput')
    const letters = []
    const filters = []
    const timed = (times, run) => {
      const start = performance.now()
      run()
      document.getElementById('plList').getBoundingClientRect()
      times.push(performance.now() - start)
    }
    // Each word is typed letter by letter, `wdtk` as w, wd, wdt, wdtk: 39 samples for each of the
    // two results.
    for (const word of ['haikuo', 'wdtk', 'beijing', 'night', '天空', 'yi lu', 'ztrain', 'shui'])
      for (let i = 1; i <= word.length; i++) {
        field.value = word.slice(0, i)
        // Handlers run before `dispatchEvent` returns, so their work is timed.
        timed(letters, () => field.dispatchEvent(new InputEvent('input', { bubbles: true })))
        await window.painted()
        timed(filters, () => window.__zvPlSearch.set(word.slice(0, i)))
        await window.painted()
      }
    window.__zvPlSearch.set('')
    return [letters, filters]
  },
}

export default async function ({ visit, quantile }) {
  const page = await visit({ viewport: { width: 1280, height: 720 } })
  await page.waitForFunction(() => document.querySelector('#emptyImportTip.show')) // the database is open
  await page.evaluate(store, SONGS)
  await page.reload()
  await page.waitForFunction(() => '_zvLoaded' in window)
  // Set after the reload, which would have discarded it.
  await page.evaluate(() => {
    // Frame callbacks run before the paint; the timeout set in one lets the promise resolve after
    // it.
    window.painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  })
  await page.waitForFunction(() => document.querySelector('#miniBar.show'))
  await page.waitForTimeout(2000)
  // The order matters: `open` leaves the list open for `draw` and `scroll`.
  const [open, draw, scroll] = [
    await page.evaluate(measures.open),
    await page.evaluate(measures.draw),
    await page.evaluate(measures.scroll),
  ]
  // Rows carry the length of the whole list, which shows that the stored songs were what was
  // measured.
  const known = await page.evaluate(() => document.querySelector('.pl-item').getAttribute('aria-setsize'))
  if (Number(known) !== SONGS) throw new Error(`the list has ${known} songs`)
  const [letters, filters] = await page.evaluate(measures.find)
  await page.context().close()
  return [
    ['from the tap to the first rows of 10,000 songs', quantile(open), 'ms', '50'],
    ['one drawing of that list', quantile(draw), 'ms', '16'],
    ['the slowest of 30', quantile(draw, 1), 'ms', '16'],
    ['one frame while it scrolls', quantile(scroll), 'ms', '16.7'],
    ['the suggestions for a typed letter, 95th percentile', quantile(letters, 0.95), 'ms', '16'],
    ['the list filtered by it, 95th percentile', quantile(filters, 0.95), 'ms', '16'],
  ]
}
