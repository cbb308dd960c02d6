// From the decibels of an analyser to the 64 bands of the picture, once in every frame.
export default async function ({ visit, load, quantile }) {
  const page = await visit()
  await load(page, 'src/spectrum/band_pipeline.ts')
  const cdp = await page.context().newCDPSession(page)
  const rows = []
  for (const fftSize of [1024, 4096]) {
    // Single calls are shorter than the clock's step.
    const times = await page.evaluate((bins) => {
      const frame = Float32Array.from({ length: bins }, (_, i) => -20 - 60 * Math.random() - i / bins)
      window.run = (times) => {
        const start = performance.now()
        for (let i = 0; i < times; i++) window.measured._bsPline(frame)
        return (performance.now() - start) / times
      }
      return Array.from({ length: 200 }, () => window.run(100))
    }, fftSize / 2)
    rows.push([`one frame of ${fftSize} samples into 64 bands`, quantile(times), 'ms', '0.1'])
  }
  const used = async () => (await cdp.send('Runtime.getHeapUsage')).usedSize
  const before = await used()
  await page.evaluate(() => window.run(100_000))
  rows.push([
    'memory that one frame leaves behind',
    Math.max(0, (await used()) - before) / 100_000,
    'bytes',
    '0',
  ])
  await page.context().close()
  return rows
}
