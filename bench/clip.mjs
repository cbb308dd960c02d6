// The clip that recognition cuts from a song of an hour.
const FRAMES = 137_813 // an hour
const RUNS = 9

export default async function measure({ visit, load, quantile }) {
  const page = await visit()
  await load(page, 'src/lyrics/clip/mp3_clip.ts')
  const runs = await page.evaluate(
    async ([frames, runs]) => {
      // 320 kbit/s, the most that an MP3 has.
      const frame = new Uint8Array(1044).fill(1)
      frame.set([0xff, 0xfb, 0xe0, 0])
      // A frame at that rate has 144 * 320,000 / 44,100 = 1044 bytes, rounded down; repeated for
      // an hour, it makes a file of about 144 MB.
      const file = new File(Array(frames).fill(frame), 'hour.mp3')
      let read = 0
      const { slice } = Blob.prototype
      // Adds up the size of each slice made, even of a slice of a slice; reads that go without
      // slice aren't counted.
      Blob.prototype.slice = function (...range) {
        const part = slice.apply(this, range)
        read += part.size
        return part
      }
      const found = []
      for (let i = 0; i < runs; i++) {
        const start = performance.now()
        read = 0
        // The clips end at 600 s, 900 s and so on up to 3000 s, so that places far into the song
        // are cut too; more than 11 runs would go past the hour.
        const end = 300 * (i + 2)
        await window.measured.mp3Clip(file, 3600, end - 15, end)
        found.push({ read, time: performance.now() - start })
      }
      return found
    },
    [FRAMES, RUNS],
  )
  await page.context().close()
  const most = Math.max(...runs.map(({ read }) => read)) / 1e6
  const time = quantile(runs.map((run) => run.time))
  return [
    ['read for a clip of 15 s from an MP3 of an hour', most, 'MB', 'less than 2'],
    ['time to cut it', time, 'ms'],
  ]
}
