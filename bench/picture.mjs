// What a frame of the picture costs the page's thread, with music and all layers, as a multiple of a yardstick: a page
// that only looks at an analyser and fills 64 plain rectangles. Both count all that their frames do, from the same
// start: right behind another picture, the rectangles would find the processor warm and cost a third.
import { wav } from '../tools/wav.mjs'

const RATE = 22_050
const SECONDS = 40
const MEASURED_MS = 8000
const car = 'Mozilla/5.0 (Linux; Android 11) ZelvoriCar/3'

/** A kick and a hiss, 120 times a minute. */
function beats() {
  const samples = Buffer.alloc(RATE * SECONDS * 2)
  for (let i = 0; i < RATE * SECONDS; i++) {
    const t = (i / RATE) % 0.5
    const value =
      0.7 * Math.exp(-t * 12) * Math.sin(t * 350) + 0.2 * Math.exp(-t * 6) * (Math.random() * 2 - 1)
    samples.writeInt16LE(value * 32_000, i * 2)
  }
  return { name: 'beats.wav', mimeType: 'audio/wav', buffer: wav(samples, RATE) }
}

/** Runs in the page before its scripts: times whatever they do in a frame. */
function watch(shape) {
  localStorage.setItem('zv_spectrum_on', '1')
  localStorage.setItem('zv_spec_src', 'rt')
  localStorage.setItem('zv_speccfg', JSON.stringify({ shape }))
  const request = window.requestAnimationFrame.bind(window)
  const timed = { frames: [] }
  window.timed = timed
  let current = 0
  const spent = (run) => {
    const start = performance.now()
    run()
    return performance.now() - start
  }
  window.requestAnimationFrame = (run) =>
    request((time) => {
      if (time !== current) timed.frames.push(0)
      current = time
      timed.frames[timed.frames.length - 1] += spent(() => run(time))
    })
}

function drawYardstick() {
  const audio = new AudioContext()
  const analyser = audio.createAnalyser()
  analyser.fftSize = 1024
  const tone = audio.createOscillator()
  tone.connect(analyser)
  tone.start()
  const levels = new Float32Array(analyser.frequencyBinCount)
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: innerWidth, height: innerHeight })
  canvas.style.cssText = 'position:fixed;top:0;left:0'
  document.body.append(canvas)
  const pen = canvas.getContext('2d')
  const frame = () => {
    analyser.getFloatFrequencyData(levels)
    pen.clearRect(0, 0, innerWidth, innerHeight)
    for (let i = 0; i < 64; i++) pen.fillRect(i * 20, innerHeight, 15, -levels[i * 4] - 100)
    requestAnimationFrame(frame)
  }
  requestAnimationFrame(frame)
}

/** A page of that size, its frames timed. */
async function open({ isolated, address }, shape, options, body) {
  const context = await isolated({ viewport: { width: 1280, height: 720 }, ...options }, body)
  const page = await context.newPage()
  await page.addInitScript(watch, shape)
  await page.goto(address)
  return page
}

async function yardstick(tools) {
  const page = await open(tools, '', {}, '<!doctype html><body>')
  await page.evaluate(drawYardstick)
  await page.waitForTimeout(1000)
  await page.evaluate(() => {
    window.timed.frames.length = 0
  })
  await page.waitForTimeout(MEASURED_MS / 2)
  const { frames } = await page.evaluate(() => window.timed)
  await page.context().close()
  return tools.quantile(frames)
}

async function measure(tools, shape, options) {
  const page = await open(tools, shape, options)
  const context = page.context()
  await page.waitForFunction(() => '_zvLoaded' in window)
  await page.setInputFiles('#localInput', beats())
  await page.waitForFunction(() => document.getElementById('playerAudio').readyState > 2)
  await page.evaluate(() => document.getElementById('playerAudio').play())
  // Where WebGL turns out too slow, the picture has changed to 2D by then.
  await page.waitForTimeout(9000)

  const cdp = await context.newCDPSession(page)
  const used = async () => {
    await cdp.send('HeapProfiler.collectGarbage')
    return (await cdp.send('Runtime.getHeapUsage')).usedSize
  }
  const before = await used()
  await cdp.send('Performance.enable')
  const worked = async () => {
    const { metrics } = await cdp.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'TaskDuration').value * 1000
  }
  const workedBefore = await worked()
  await page.evaluate(() => {
    window.timed.frames.length = 0
  })
  await page.waitForTimeout(MEASURED_MS)
  const { frames } = await page.evaluate(() => window.timed)
  const whole = ((await worked()) - workedBefore) / frames.length
  const kept = (await used()) - before
  await context.close()
  const median = tools.quantile(frames)
  return {
    rate: (frames.length * 1000) / MEASURED_MS,
    median,
    whole,
    uneven: tools.quantile(frames, 0.95) / median,
    kept: Math.max(0, kept) / frames.length,
  }
}

export default async function (tools) {
  const one = await yardstick(tools)
  const full = await measure(tools, 'mirror')
  const light = await measure(tools, 'mirror', { userAgent: car })
  return [
    ['the yardstick of the picture', one, 'ms'],
    ['a whole frame with music and all layers', full.median / one, '×', '3.5'],
    ["all that the page's thread does in a frame, painting too", full.whole, 'ms'],
    ['the same on a weak device', light.whole, 'ms'],
    ['the script of a frame, 95th percentile over the median', full.uneven, '×', '2'],
    ['the whole frame on a weak device', light.median / one, '×', '2.5'],
    ['frames drawn in a second', full.rate, ''],
    ['memory that a frame leaves behind', full.kept, 'bytes', '0'],
  ]
}
