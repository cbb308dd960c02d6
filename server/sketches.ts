import { createReadStream } from 'node:fs'
import { appendFile, readFile, rm } from 'node:fs/promises'
import { basename } from 'node:path'
import { HEAD } from './bands'
import type { TableFile } from './jobs'
import { sketchOf } from './match'

// The sketches of all spectrum tables lie in one file: each has its table's name, its length, and its marks.

const NAME = 60
/** No song is that long, bytes. */
const MOST = 1 << 22

async function* stored(path: string): AsyncGenerator<[name: string, sketch: Uint32Array]> {
  let rest = Buffer.alloc(0)
  for await (const part of createReadStream(path, { highWaterMark: 1 << 20 })) {
    const all = Buffer.concat([rest, part])
    let at = 0
    while (all.length >= at + NAME + 4) {
      const start = at + NAME + 4
      const size = all.readUInt32LE(at + NAME)
      if (size > MOST) throw new Error('This is no sketch.')
      const end = start + size
      if (end > all.length) break
      const name = all.toString('latin1', at, at + NAME).trimEnd()
      yield [name, new Uint32Array(new Uint8Array(all.subarray(start, end)).buffer)]
      at = end
    }
    rest = all.subarray(at)
  }
  if (rest.length) throw new Error('A sketch is cut off.')
}

/** Hands out the sketch of each table. Those that are missing are made, which takes a while when there are thousands. */
export async function eachSketch(
  path: string,
  tables: TableFile[],
  use: (table: TableFile, sketch: Uint32Array) => void,
) {
  const missing = new Map(tables.map((table) => [basename(table[1]), table]))
  let unused = 0
  try {
    for await (const [name, sketch] of stored(path)) {
      const table = missing.get(name)
      if (table) use(table, sketch)
      else unused++
      missing.delete(name)
    }
  } catch {
    // There is none yet, or a power cut has damaged it. What is missing goes into a new one.
    await rm(path, { force: true })
  }
  // Most of the songs have gone: the next time, all are made anew.
  if (unused > 1000 && unused > tables.length) await rm(path, { force: true })
  let parts: Buffer[] = []
  for (const [name, table] of missing) {
    const file = await readFile(table[1]).catch(() => undefined)
    if (!file) continue
    const sketch = sketchOf(file.subarray(HEAD))
    use(table, sketch)
    const size = Buffer.alloc(4)
    size.writeUInt32LE(sketch.byteLength)
    parts.push(Buffer.from(name.padEnd(NAME), 'latin1'), size, Buffer.from(sketch.buffer))
    if (parts.length < 300) continue
    await appendFile(path, Buffer.concat(parts))
    parts = []
  }
  if (parts.length) await appendFile(path, Buffer.concat(parts))
}
