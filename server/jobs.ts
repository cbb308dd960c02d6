import { Worker } from 'node:worker_threads'
import type { Reading } from './reading'

export interface Found {
  id: string
  /** Song second at the recording's end. */
  second: number
}

export type TableFile = [id: string, file: string]

export type Job =
  | { kind: 'table'; file: string; out: string }
  /** Without a recording it only makes the sketches that are missing. `sketches` is their file. */
  | { kind: 'recognise'; audio?: Uint8Array; tables: TableFile[]; sketches: string }

/** A few bytes of a stranger's file may stand for days of sound, and some keep a decoder busy for ever. So decoding has an
 *  end, ms, and so has what the server may grow by meanwhile, bytes. */
const LONGEST = { table: 3_600_000, recognise: 30_000 }
const MOST = 1 << 30
const CHECK = 100

/** Said by the thread when it has decoded everything. */
export const DECODED = 'decoded'

/** Does the job in a thread of its own. */
export function runJob<T>(job: Job): Promise<T> {
  const end = performance.now() + LONGEST[job.kind]
  const full = process.memoryUsage.rss() + MOST
  const thread = new Worker(new URL('./worker.mjs', import.meta.url), { workerData: job })
  const watch = setInterval(() => {
    if (performance.now() > end || process.memoryUsage.rss() > full) void thread.terminate()
  }, CHECK)
  return new Promise<T>((done, fail) => {
    thread
      .on('message', (value) => (value === DECODED ? clearInterval(watch) : done(value)))
      .once('error', fail)
      .once('exit', () => fail(new Error('The thread ended without a result.')))
  }).finally(() => clearInterval(watch))
}

export type Reader = ReturnType<typeof createReader>

/** Has folders and lyrics read by a thread that stays. */
export function createReader() {
  const waiting = new Map<number, { done: (value: never) => void; fail: (error: Error) => void }>()
  let last = 0
  let thread: Worker | undefined

  function start() {
    const worker = new Worker(new URL('./reader.mjs', import.meta.url), {
      resourceLimits: { maxYoungGenerationSizeMb: 8 },
    })
    worker.unref()
    worker.on('message', ({ id, value, error }) => {
      const asked = waiting.get(id)
      waiting.delete(id)
      if (error) asked?.fail(error)
      else asked?.done(value as never)
    })
    worker.once('error', (error) => {
      thread = undefined
      for (const { fail } of waiting.values()) fail(error as Error)
      waiting.clear()
    })
    return worker
  }

  return <K extends keyof Reading>(what: K, ...given: Parameters<Reading[K]>) =>
    new Promise<ReturnType<Reading[K]>>((done, fail) => {
      thread ??= start()
      waiting.set(++last, { done, fail })
      thread.postMessage({ id: last, what, given })
    })
}
