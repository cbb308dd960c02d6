// Reads folders and lyrics in a thread of its own. A look at a large library is tens of thousands of small steps, and
// each would cost many times as much if the server's own thread had to be woken for it.
import { parentPort } from 'node:worker_threads'
import { reading } from './reading'

parentPort?.on('message', ({ id, what, given }) => {
  try {
    const act = reading[what as keyof typeof reading] as (...given: unknown[]) => unknown
    parentPort?.postMessage({ id, value: act(...given) })
  } catch (error) {
    parentPort?.postMessage({ id, error })
  }
})
