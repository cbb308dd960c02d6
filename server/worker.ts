// Decodes sound away from the thread that answers requests. One job, then the thread ends and its memory is free.
import { createReadStream } from 'node:fs'
import { open, readFile, rename, writeFile } from 'node:fs/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { decodeChunked } from 'audio-decode/stream'
import audioType from 'audio-type'
import { BANDS, createTable, FPS } from './bands'
import type { Found, Job } from './jobs'
import { find, MARGIN, marksOf } from './match'

type Sound = AsyncGenerator<{ channelData: Float32Array[]; sampleRate: number }>

async function headOf(file: string) {
  const handle = await open(file)
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(65_536), 0, 65_536, 0)
  await handle.close()
  return buffer.subarray(0, bytesRead)
}

function decode(source: AsyncIterable<Uint8Array>, head: Uint8Array): Sound {
  const type = audioType(head)
  if (!type) throw new Error('This is no sound file.')
  return decodeChunked(source, type as Parameters<typeof decodeChunked>[1])
}

async function framesOf(sound: Sound, kinds: Parameters<typeof createTable>[1][]) {
  let tables: ReturnType<typeof createTable>[] = []
  for await (const { channelData, sampleRate } of sound) {
    if (!tables.length) tables = kinds.map((kind) => createTable(sampleRate, kind))
    for (const table of tables) table.push(channelData)
  }
  return tables.map((table) => table.frames())
}

/** Players read n and fps × 1000 in front of the frames. */
async function makeTable(file: string, out: string) {
  const [frames] = await framesOf(
    decode(createReadStream(file, { highWaterMark: 1 << 18 }), await headOf(file)),
    [{}],
  )
  if (!frames?.length) throw new Error('There is no sound in it.')
  const head = Buffer.alloc(8)
  head.writeUInt32LE(frames.length / BANDS, 0)
  head.writeUInt32LE(FPS * 1000, 4)
  await writeFile(`${out}.part`, Buffer.concat([head, frames]))
  await rename(`${out}.part`, out)
}

/** Frames of a recording hardly ever begin where those of the table do, so it is tried at four places in between. */
async function recognise(audio: Uint8Array, tables: [id: string, file: string][]): Promise<Found | null> {
  async function* whole() {
    yield audio
  }
  const shifts = [0, 0.25, 0.5, 0.75]
  const clips = (
    await framesOf(
      decode(whole(), audio),
      shifts.map((shift) => ({ isRecording: true, shift })),
    )
  ).map(marksOf)
  // Silence is in every song.
  if (clips.some((clip) => clip.filter(Boolean).length < clip.length / 2)) return null
  let best: (Found & { off: number }) | null = null
  for (const [id, file] of tables) {
    const frames = (await readFile(file).catch(() => Buffer.alloc(8))).subarray(8)
    const song = marksOf(frames)
    clips.forEach((clip, i) => {
      const { at, off, elsewhere } = find(clip, song)
      if (elsewhere - off >= MARGIN && off < (best?.off ?? 1))
        best = { id, off, second: (at + clip.length - (shifts[i] as number)) / FPS }
    })
  }
  return best
}

const job = workerData as Job
const result = job.kind === 'table' ? makeTable(job.file, job.out) : recognise(job.audio, job.tables)
parentPort?.postMessage((await result) ?? null)
