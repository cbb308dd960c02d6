// The bar style alone, from the analyser to the canvas, as a multiple of a yardstick: the same analyser and 64 plain
// rectangles: the script's time, and all that the page's thread does for such a frame, painting too.
const FRAMES = 180
/**
 * Measures twice with one setup: first the script's time with the two draws taking turns, then the
 * thread's task time with each draw in a run of its own, because the browser gives that time only
 * as one total for the page.
 */
export default async function ({ visit, load, quantile }) {
  const page = await visit({ viewport: { width: 1280, height: 720 } })
  await load(
    page,
    'src/core/layout/layout.ts',
    'src/audio/features.ts',
    'src/spectrum/config.ts',
    'src/audio/spectrum_mode.ts',
    'src/spectrum/band_pipeline.ts',
    'src/spectrum/analysis.ts',
    'src/render/frame.ts',
    'src/render/loop.ts',
    'src/render/shapes/shapes.ts',
  )
  await page.evaluate(async () => {
    const { startLayout, startLoop, setSpectrumOn, setFrame, setSpec, _bsPline, update, drawOn, drawShape } =
      window.measured
    startLayout()
    startLoop()
    setSpectrumOn(true)
    setSpec({ shape: 'bars' })

    const audio = new AudioContext()
    const analyser = audio.createAnalyser()
    analyser.fftSize = 1024
    const noise = audio.createBuffer(1, 44_100, 44_100)
    for (const data of [noise.getChannelData(0)])
      for (let i = 0; i < data.length; i++) data[i] = Math.random() - 0.5
    const source = audio.createBufferSource()
    Object.assign(source, { buffer: noise, loop: true })
    source.connect(analyser)
    source.start()
    const levels = new Float32Array(analyser.frequencyBinCount)

    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: 1280, height: 720 })
    canvas.style.cssText = 'position: fixed; inset: 0; pointer-events: none'
    document.body.append(canvas)
    const pen = canvas.getContext('2d')
    const yardstick = () => {
      analyser.getFloatFrequencyData(levels)
      pen.clearRect(0, 0, 1280, 720)
      // A negative height draws upwards from the lower edge: a level of -40 dB gives 40 - 100 =
      // -60, a bar of 60 pixels, and at -100 dB or less nothing shows. The last index is 63 * 4 =
      // 252, well within the 512 levels.
      for (let i = 0; i < 64; i++) pen.fillRect(i * 20, 720, 15, -levels[i * 4] - 100)
    }
    const bars = () => {
      analyser.getFloatFrequencyData(levels)
      setFrame(_bsPline(levels))
      update(1 / 60)
      pen.clearRect(0, 0, 1280, 720)
      drawOn(pen, drawShape)
    }
    // Later evaluate calls can't see these local names, so the two draws are kept on the window.
    window.draws = { yardstick, bars }
  })
  const times = await page.evaluate(async () => {
    // Covers just the script's calls; painting that the browser does after them is counted by the
    // task time further down.
    const timed = (draw) => {
      const start = performance.now()
      draw()
      return performance.now() - start
    }
    const result = { yardstick: [], bars: [] }
    // Even turns draw the yardstick and odd ones the bars, 200 frames each, so that a slow spell
    // of the machine falls on both.
    for (let i = 0; i < 400; i++) {
      await new Promise(requestAnimationFrame)
      const name = i % 2 ? 'bars' : 'yardstick'
      result[name].push(timed(window.draws[name]))
    }
    return result
  })

  const cdp = await page.context().newCDPSession(page)
  await cdp.send('Performance.enable')
  // TaskDuration is a running total in seconds, so only the difference of two readings counts:
  // 0.36 s more over 180 frames is 360 / 180 = 2 ms a frame.
  const worked = async () => {
    const { metrics } = await cdp.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'TaskDuration').value * 1000
  }
  const whole = {}
  for (const name of ['yardstick', 'bars']) {
    const before = await worked()
    await page.evaluate(
      async ({ name, frames }) => {
        for (let i = 0; i < frames; i++) {
          await new Promise(requestAnimationFrame)
          window.draws[name]()
        }
      },
      { name, frames: FRAMES },
    )
    whole[name] = ((await worked()) - before) / FRAMES
  }
  await page.context().close()
  return [
    ['the bar style alone', quantile(times.bars) / quantile(times.yardstick), '×', '1.8'],
    ["all that the page's thread does in a frame with bars", whole.bars, 'ms'],
    ['the same with the yardstick', whole.yardstick, 'ms'],
  ]
}
