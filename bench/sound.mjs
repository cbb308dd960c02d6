// What leaves the loudspeaker: the browser plays into a sound server of its own, and what arrives there is measured.
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { launchOptions } from '../tools/chromium.mjs'
import { wav } from '../tools/wav.mjs'

const RATE = 48_000
const SONGS = 10
const TONE = 440
const LEVEL = 0.25
/** Seconds. */
const LAST = 0.1

/** A sound server without a loudspeaker. */
export async function soundServer() {
  const missing = ['pulseaudio', 'parec', 'pactl'].some((program) => spawnSync(program, ['--version']).error)
  if (missing) throw new Error('needs a sound server: apt-get install pulseaudio pulseaudio-utils')
  const dir = mkdtempSync(join(tmpdir(), 'qiravo-pulse-'))
  const socket = join(dir, 'socket')
  const env = { ...process.env, HOME: dir, PULSE_RUNTIME_PATH: dir, PULSE_SERVER: `unix:${socket}` }
  const load = [
    `module-native-protocol-unix auth-anonymous=1 socket=${socket}`,
    `module-null-sink sink_name=speaker rate=${RATE} format=s16le channels=1 channel_map=mono`,
  ]
  const args = ['-n', '--exit-idle-time=-1', '--daemonize=no', '--use-pid-file=no', '--log-target=stderr']
  const server = spawn('pulseaudio', [...args, ...load.flatMap((module) => ['-L', module])], {
    env,
    stdio: 'ignore',
  })
  const ready = () => spawnSync('pactl', ['info'], { env }).status === 0
  for (let i = 0; i < 50 && !ready(); i++) await new Promise((next) => setTimeout(next, 100))
  return {
    env,
    /** Records from now on. `stop` gives the samples, from -1 to 1. */
    record() {
      const format = ['--format=s16le', `--rate=${RATE}`, '--channels=1', '--latency-msec=50']
      const tap = spawn('parec', ['-d', 'speaker.monitor', ...format], {
        env,
        stdio: ['ignore', 'pipe', 'ignore'],
      })
      const chunks = []
      tap.stdout.on('data', (chunk) => chunks.push(chunk))
      return async () => {
        tap.kill()
        await once(tap, 'close')
        const bytes = Buffer.concat(chunks)
        return Float32Array.from({ length: bytes.length >> 1 }, (_, i) => bytes.readInt16LE(i * 2) / 32_768)
      }
    },
    async close() {
      server.kill()
      if (server.exitCode === null) await once(server, 'exit')
      rmSync(dir, { recursive: true, force: true })
    },
  }
}

const smooth = (part) => (1 - Math.cos(Math.min(1, Math.max(0, part)) * Math.PI)) / 2

/** A tone as a WAV file, an octave higher in its last 100 ms. It begins and ends within 5 ms, so that every other edge in
 *  a recording is the player's. */
export function toneFile(file, seconds, level = LEVEL) {
  const n = Math.round(seconds * RATE)
  const edge = RATE * 0.005
  const samples = Buffer.alloc(n * 2)
  let phase = 0
  for (let i = 0; i < n; i++) {
    const octave = 1 + smooth((i - n + LAST * RATE) / edge)
    phase += (octave * TONE * 2 * Math.PI) / RATE
    const rise = smooth(Math.min(i, n - 1 - i) / edge)
    samples.writeInt16LE(Math.sin(phase) * rise * level * 32_767, i * 2)
  }
  writeFileSync(file, wav(samples, RATE))
  return file
}

const STEP = RATE / 1000

/** Level of each millisecond, in dB below the tone. */
function levels(samples, level = LEVEL) {
  const window = Math.round(RATE / TONE) * 2
  const all = []
  for (let at = 0; at + window < samples.length; at += STEP) {
    let sum = 0
    for (let i = at; i < at + window; i++) sum += samples[i] ** 2
    all.push(20 * Math.log10(Math.sqrt((2 * sum) / window) / level + 1e-6))
  }
  return all
}

/** Stretches of sound, `from` and `to` in milliseconds. */
export function sounding(samples, level = LEVEL) {
  const runs = []
  for (const [ms, db] of levels(samples, level).entries()) {
    const run = runs.at(-1)
    if (db < -40) continue
    if (run && ms - run.to <= 2) run.to = ms
    else runs.push({ from: ms, to: ms })
  }
  return runs
}

/** How long the end of each song was heard, in milliseconds; the next song may already sound beside it. */
export function endings(samples) {
  const window = Math.round(RATE / TONE)
  const strength = (at, hz) => {
    let [re, im] = [0, 0]
    for (let i = 0; i < window; i++) {
      const angle = (i * hz * 2 * Math.PI) / RATE
      re += samples[at + i] * Math.cos(angle)
      im += samples[at + i] * Math.sin(angle)
    }
    return Math.hypot(re, im) / window
  }
  const runs = []
  for (let ms = 0; (ms + 1) * STEP + window < samples.length; ms++) {
    if (strength(ms * STEP, 2 * TONE) < LEVEL / 8) continue
    const run = runs.at(-1)
    if (run && ms - run.to < 200) run.to = ms
    else runs.push({ from: ms, to: ms })
  }
  return runs.map(({ from, to }) => to - from).filter((length) => length > 10)
}

/** Everything that is no tone: what a fourth-order high-pass at 5 kHz leaves, as peaks in dB below the tone with their
 *  milliseconds. */
export function clicks(samples, least = -50, level = LEVEL) {
  let signal = samples
  const w = (2 * Math.PI * 5000) / RATE
  for (const q of [0.541, 1.307]) {
    const alpha = Math.sin(w) / (2 * q)
    const [b0, a0, a1, a2] = [(1 + Math.cos(w)) / 2, 1 + alpha, -2 * Math.cos(w), 1 - alpha]
    let [x1, x2, y1, y2] = [0, 0, 0, 0]
    signal = signal.map((x) => {
      const y = (b0 * (x - 2 * x1 + x2) - a1 * y1 - a2 * y2) / a0
      ;[x2, x1, y2, y1] = [x1, x, y1, y]
      return y
    })
  }
  const found = []
  for (const [i, value] of signal.entries()) {
    const db = 20 * Math.log10(Math.abs(value) / level + 1e-6)
    if (db < least) continue
    const last = found.at(-1)
    const ms = i / STEP
    if (last && ms - last.ms < 20) last.db = Math.max(last.db, db)
    else found.push({ ms, db })
  }
  return found
}

/** The player in a browser that sounds into that server, with these songs on the device. `source`: "rt" or "decode". */
export async function player(sound, address, files, source) {
  const { chromium } = await import('playwright')
  const browser = await chromium.launch({
    ...launchOptions,
    env: sound.env,
    ignoreDefaultArgs: ['--mute-audio'],
  })
  // What counts is heard: a small picture leaves the machine its time.
  const context = await browser.newContext({ viewport: { width: 320, height: 240 } })
  const page = await context.newPage()
  await page.addInitScript((src) => {
    window.pressed = {}
    navigator.mediaSession.setActionHandler = (name, act) => {
      window.pressed[name] = act
    }
    if (src) localStorage.setItem('zv_spec_src', src)
  }, source)
  await page.goto(address)
  await page.evaluate(() => navigator.serviceWorker.ready)
  await page.reload()
  await page.waitForFunction(() => '_zvLoaded' in window && navigator.serviceWorker.controller)
  await page.setInputFiles('#localInput', files)
  await page.waitForFunction(() => document.getElementById('status').textContent.startsWith('● 已保存'))
  await page.reload() // the songs now come from where they are stored
  await page.waitForFunction(() => document.getElementById('status').textContent.startsWith('● 已恢复'))
  return page
}

/** How often a plain tone falls silent, in 5 s: what a busy machine does to every sound, whoever plays it. */
async function dropouts(sound) {
  const { chromium } = await import('playwright')
  const browser = await chromium.launch({
    ...launchOptions,
    env: sound.env,
    ignoreDefaultArgs: ['--mute-audio'],
  })
  try {
    const page = await browser.newPage()
    await page.evaluate(
      async ([frequency, gain]) => {
        const context = new AudioContext({ latencyHint: 'playback' })
        const tone = new OscillatorNode(context, { frequency })
        tone.connect(new GainNode(context, { gain })).connect(context.destination)
        tone.start()
        await new Promise((next) => setTimeout(next, 1000))
      },
      [TONE, LEVEL],
    )
    const stop = sound.record()
    await page.waitForTimeout(5000)
    return Math.max(0, sounding(await stop()).length - 1)
  } finally {
    await browser.close()
  }
}

async function listen(sound, address, files, seconds, source) {
  const page = await player(sound, address, files, source)
  try {
    // Without a graphics processor the browser has the page wait for each picture, for up to a second.
    await page.addStyleTag({ content: 'canvas { display: none !important }' })
    const stop = sound.record()
    await page.evaluate(() => window.pressed.nexttrack())
    await page.waitForTimeout((seconds + 2) * 1000)
    return await stop()
  } finally {
    await page.context().browser().close()
  }
}

export default async function ({ address }) {
  const sound = await soundServer()
  const dir = mkdtempSync(join(tmpdir(), 'qiravo-tones-'))
  try {
    const lengths = Array.from({ length: SONGS }, (_, i) => 3 + i / 10)
    const files = lengths.map((length, i) => toneFile(join(dir, `${i}.wav`), length))
    const seconds = lengths.reduce((sum, length) => sum + length)
    const rows = [
      ['dropouts of a plain tone: if there are any, so are clicks and holes', await dropouts(sound), '', '0'],
    ]
    for (const source of ['rt', 'decode']) {
      const samples = await listen(sound, address, files, seconds, source)
      const runs = sounding(samples)
      const holes = runs.slice(1).map(({ from }, i) => from - runs[i].to)
      const ends = endings(samples)
      const loudest = Math.max(-100, ...clicks(samples, -100).map(({ db }) => db))
      rows.push(
        [`source ${source}: songs that were heard to their end, of ${SONGS}`, ends.length, ''],
        ['heard of the last 100 ms of a song, at least', Math.min(...ends), 'ms', '90 ms'],
        ['longest hole between two songs', Math.max(0, ...holes), 'ms', '50 ms'],
        ['loudest click below the music', loudest, 'dB', '-50 dB'],
      )
    }
    return rows
  } finally {
    await sound.close()
    rmSync(dir, { recursive: true, force: true })
  }
}
