// Decodes sound away from the thread that answers requests. One job, then the thread ends and its memory is free.
import { closeSync, openSync } from 'node:fs'
import { readFile, rename, writeFile } from 'node:fs/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { decodeChunked } from 'audio-decode/stream'
import audioType from 'audio-type'
import { BANDS, createTable, FPS, HEAD } from './bands'
import { bytesOf, readAt } from './index_first'
import { DECODED, type Found, type Job, type TableFile } from './jobs'
import { listener } from './match'
import { eachSketch } from './sketches'

/** Players send fifteen seconds, or a little more where they can only guess a file's rate. */
const LONGEST = 60 * FPS * BANDS
/** So many songs are compared exactly: those whose sketches fit best. */
const LIKELY = 5

type Sound = AsyncGenerator<{ channelData: Float32Array[]; sampleRate: number }>

function headOf(path: string) {
  const file = openSync(path, 'r')
  try {
    return readAt(file, 0, 65_536)
  } finally {
    closeSync(file)
  }
}

function decode(source: AsyncIterable<Uint8Array>, head: Uint8Array): Sound {
  const type = audioType(head)
  if (!type) throw new Error('This is no sound file.')
  return decodeChunked(source, type as Parameters<typeof decodeChunked>[1])
}

async function framesOf(sound: Sound, isRecording = false) {
  let table: ReturnType<typeof createTable> | undefined
  for await (const { channelData, sampleRate } of sound) {
    table ??= createTable(sampleRate, { isRecording })
    table.push(channelData)
    if (isRecording && table.frames().length > LONGEST) throw new Error('This is no clip.')
  }
  return table?.frames() ?? new Uint8Array()
}

async function makeTable(file: string, out: string) {
  const frames = await framesOf(decode(bytesOf(file), headOf(file)))
  if (!frames.length) throw new Error('There is no sound in it.')
  const head = Buffer.alloc(HEAD)
  head.writeUInt32LE(frames.length / BANDS, 0)
  head.writeUInt32LE(FPS * 1000, 4)
  await writeFile(`${out}.part`, Buffer.concat([head, frames]))
  await rename(`${out}.part`, out)
}

async function recognise({ audio, tables, sketches }: Extract<Job, { kind: 'recognise' }>) {
  async function* whole(bytes: Uint8Array) {
    yield bytes
  }
  const clip = audio && listener(await framesOf(decode(whole(audio), audio), true))
  parentPort?.postMessage(DECODED)
  if (audio && !clip) return null
  let likely = tables
  if (tables.length > LIKELY) {
    const compared: { table: TableFile; off: number }[] = []
    await eachSketch(sketches, tables, (table, sketch) => {
      if (clip) compared.push({ table, off: clip.compare(sketch) })
    })
    likely = compared
      .sort((a, b) => a.off - b.off)
      .slice(0, LIKELY)
      .map(({ table }) => table)
  }
  if (!clip) return null
  let best: (Found & { off: number }) | null = null
  for (const [id, file] of likely) {
    const frames = await readFile(file).catch(() => undefined)
    const found = frames && clip.find(frames.subarray(HEAD))
    if (found && found.off < (best?.off ?? 1)) best = { id, ...found }
  }
  return best
}

const job = workerData as Job
const result = job.kind === 'table' ? makeTable(job.file, job.out) : recognise(job)
parentPort?.postMessage((await result) ?? null)
