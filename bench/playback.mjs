// How fast a stored song is heard, and how fast a big one goes on after a seek.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { wav } from '../tools/wav.mjs'

const SONGS = 6
const STARTS = 24
const SEEKS = 60
const BYTES_A_SECOND = 44_100 * 4

/** A second of a tone: the player mends songs that play unheard. */
const SECOND = Buffer.alloc(BYTES_A_SECOND)
for (let i = 0; i < BYTES_A_SECOND; i += 2)
  SECOND.writeInt16LE(8000 * Math.sin(((i >> 2) * 440 * 2 * Math.PI) / 44_100), i)

/** That tone, as a WAV file of that length. */
function song(file, seconds) {
  writeFileSync(file, wav(Buffer.alloc(seconds * BYTES_A_SECOND, SECOND), 44_100, 2))
  return file
}

/** Runs in the page: milliseconds from each act to the moment in which the player's clock moves. */
async function time({ starts, seeks }) {
  const el = () => document.getElementById('playerAudio')
  const pause = (ms) => new Promise((done) => setTimeout(done, ms))
  const moves = async (act, moved) => {
    const began = performance.now()
    act()
    while (!moved()) {
      if (performance.now() - began > 20_000) throw new Error('a press did nothing for 20 s')
      await pause(0)
    }
    return performance.now() - began
  }
  const start = async () => {
    const { src } = el()
    const ms = await moves(window.pressed.nexttrack, () => el().src !== src && el().currentTime > 0)
    await pause(300)
    return ms
  }
  const heard = []
  await start()
  for (let i = 0; i < starts; i++) heard.push(await start())

  while (el().duration < 300) await start()
  const sought = []
  for (let i = 0; i < seeks; i++) {
    const to = Math.random() * 500
    const seek = () => window.pressed.seekto({ seekTime: to })
    sought.push(await moves(seek, () => !el().seeking && el().currentTime > to && el().currentTime < to + 5))
    await pause(100)
  }
  return { heard, sought }
}

export default async function ({ visit, quantile }) {
  const dir = mkdtempSync(join(tmpdir(), 'qiravo-songs-'))
  const page = await visit()
  try {
    const songs = Array.from({ length: SONGS }, (_, i) => song(join(dir, `${i}.wav`), 20 + i))
    const big = song(join(dir, 'big.wav'), 600)
    // The system's buttons, as the lock screen would press them.
    await page.addInitScript(() => {
      window.pressed = {}
      navigator.mediaSession.setActionHandler = (name, act) => {
        window.pressed[name] = act
      }
    })
    await page.evaluate(() => navigator.serviceWorker.ready)
    await page.reload()
    await page.waitForFunction(() => '_zvLoaded' in window && navigator.serviceWorker.controller)
    await page.setInputFiles('#localInput', [...songs, big])
    await page.waitForFunction(() => document.getElementById('status').textContent.startsWith('● 已保存'))
    await page.reload() // the songs now come from where they are stored
    await page.waitForFunction(() => document.getElementById('status').textContent.startsWith('● 已恢复'))
    const { heard, sought } = await page.evaluate(time, { starts: STARTS, seeks: SEEKS })
    return [
      ['a stored song is heard after the press, median', quantile(heard), 'ms', '150 ms'],
      ['a song of 100 MB goes on after a seek, median', quantile(sought), 'ms', '50 ms'],
      ['the same, 95th percentile', quantile(sought, 0.95), 'ms', '100 ms'],
    ]
  } finally {
    await page.context().close()
    rmSync(dir, { recursive: true, force: true })
  }
}
