import { Worker } from 'node:worker_threads'

export interface Found {
  id: string
  /** Song second at the recording's end. */
  second: number
}

export type Job =
  | { kind: 'table'; file: string; out: string }
  | { kind: 'recognise'; audio: Uint8Array; tables: [id: string, file: string][] }

/** Does the job in a thread of its own. */
export function runJob<T>(job: Job): Promise<T> {
  return new Promise((done, fail) => {
    new Worker(new URL('./worker.mjs', import.meta.url), { workerData: job })
      .once('message', done)
      .once('error', fail)
      .once('exit', () => fail(new Error('The thread ended without a result.')))
  })
}
