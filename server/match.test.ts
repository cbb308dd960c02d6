import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { BANDS, FPS, HEAD } from './bands'
import type { TableFile } from './jobs'
import { listener } from './match'
import { eachSketch } from './sketches'

/** Bands that swell and fade at random, each at its own time; the others are silent. */
function song(seed: number, seconds = 40, bands = BANDS) {
  let state = seed
  const random = () => {
    state = (state * 48_271) % 0x7fffffff
    return state / 0x7fffffff
  }
  const frames = new Uint8Array(seconds * FPS * BANDS)
  for (let band = 0; band < bands; band++)
    for (let frame = 0, level = 0, goal = 0; frame < seconds * FPS; frame++) {
      if (random() < 0.08) goal = random() * 200
      level += (goal - level) * 0.2
      frames[frame * BANDS + band] = level
    }
  return frames
}

test('a noisy recording is found among songs, and one of another song is not', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'qiravo-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  const songs = Array.from({ length: 8 }, (_, i) => song(i + 1))
  const tables = songs.map((frames, i): TableFile => {
    const file = join(dir, `${i}`)
    writeFileSync(file, Buffer.concat([Buffer.alloc(HEAD), frames]))
    return [`${i}`, file]
  })
  const part = (songs[5] as Uint8Array).slice(10 * FPS * BANDS, 25 * FPS * BANDS)
  const noise = song(99, 15)
  const heard = listener(part.map((value, i) => 0.5 * value + 0.3 * (noise[i] as number) + 20))
  const sketches = join(dir, 'sketches')
  const likeliest = async () => {
    const found: [off: number, id: string][] = []
    await eachSketch(sketches, tables, ([id], sketch) => found.push([heard?.compare(sketch) ?? 0, id]))
    expect(found).toHaveLength(tables.length)
    return found.sort(([a], [b]) => a - b)[0]?.[1]
  }
  expect([await likeliest(), await likeliest()]).toEqual(['5', '5'])
  // As a power cut leaves it.
  truncateSync(sketches, 1000)
  expect([await likeliest(), await likeliest()]).toEqual(['5', '5'])

  expect(heard?.find(songs[5] as Uint8Array)?.second).toBeCloseTo(25, 0)
  for (const other of [0, 1, 2]) expect(heard?.find(songs[other] as Uint8Array)).toBeUndefined()
  expect(listener(new Uint8Array(15 * FPS * BANDS))).toBeUndefined()
})

test('a song in which little changes is found, and is not taken for others', () => {
  for (const seed of [1, 2, 3]) {
    const solo = song(seed, 120, 7)
    expect(listener(song(50 + seed, 15))?.find(solo)).toBeUndefined()
    expect(listener(solo.slice(30 * FPS * BANDS, 45 * FPS * BANDS))?.find(solo)?.second).toBeCloseTo(45, 0)
  }
})
