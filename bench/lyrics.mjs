// What flying lyrics add to the work of a frame: the same picture with and without them, in turns.
const TURN_MS = 1500
const TURNS = 4

/** A line each two seconds, for ten minutes. */
const lrc = Array.from({ length: 300 }, (_, i) => {
  const [min, sec] = [Math.floor(i / 30), (i % 30) * 2]
  return `[${min}:${sec}]我们唱着歌走过长长的夜 ${i}`
}).join('\n')

/** Runs in the page before its scripts: times whatever they do in a frame. */
function watch() {
  const request = window.requestAnimationFrame.bind(window)
  window.spent = []
  window.requestAnimationFrame = (run) =>
    request((time) => {
      const start = performance.now()
      run(time)
      window.spent.push(performance.now() - start)
    })
}

export default async function ({ isolated, address, quantile }) {
  const context = await isolated({ viewport: { width: 1920, height: 1080 } })
  // The desktop program sends the lyrics.
  await context.routeWebSocket(/^ws:/, (link) =>
    link.send(JSON.stringify({ type: 'lyrics', title: 'x', lrc, audio_offset_sec: 60 })),
  )
  const page = await context.newPage()
  await page.addInitScript(watch)
  await page.goto(address)
  await page.waitForFunction(() => document.querySelectorAll('.lyric-all-item').length > 0)

  const times = { on: [], off: [] }
  for (let i = 0; i < 2 * TURNS; i++) {
    await page.waitForTimeout(300)
    await page.evaluate(() => {
      window.spent.length = 0
    })
    await page.waitForTimeout(TURN_MS)
    times[i % 2 ? 'off' : 'on'].push(...(await page.evaluate(() => window.spent)))
    await page.evaluate(() => document.getElementById('lyricsOnOffBtn').click())
  }
  await context.close()
  return [['flying lyrics add to a frame', quantile(times.on) - quantile(times.off), 'ms', '1']]
}
