// Starts a built server for tests and measurements. Other servers may run on this machine: it takes free ports only.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'

const ports = ['--port', '0', '--link-port', '0', '--live-port', '0']

/** `folder` gets its music and its data. `address` comes when it listens. */
export function serve(script, folder, args = []) {
  // The server says when it makes the music folder itself. Later a missing one is a drive that is away.
  if (!existsSync(join(folder, 'data'))) mkdirSync(join(folder, 'music'), { recursive: true })
  const folders = ['--music', join(folder, 'music'), '--data', join(folder, 'data')]
  const server = spawn(process.execPath, [script, ...ports, ...folders, ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  async function listens() {
    const ended = once(server, 'exit').then(([code]) => {
      throw new Error(`The server ended with ${code}.`)
    })
    const [line] = await Promise.race([once(server.stdout, 'data'), ended])
    return /http\S+/.exec(String(line))?.[0] ?? ''
  }
  return { server, address: listens() }
}
