import { Worker } from 'node:worker_threads'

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

/** Does the job in a thread of its own. */
export function runJob<T>(job: Job): Promise<T> {
  return new Promise((done, fail) => {
    new Worker(new URL('./worker.mjs', import.meta.url), { workerData: job })
      .once('message', done)
      .once('error', fail)
      .once('exit', () => fail(new Error('The thread ended without a result.')))
  })
}
