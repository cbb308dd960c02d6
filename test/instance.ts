// Starts a server of its own for a test, with folders that vanish afterwards.
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { inject, onTestFinished } from 'vitest'
import { fromHouse } from '../tools/chromium.mjs'
import { serve } from '../tools/serve.mjs'

export interface Instance {
  /** As this machine itself asks: the test, and the owner's browser. */
  base: string
  /** As phones in the house open it. */
  address: string
  music: string
  data: string
  process: ChildProcess
  /** JSON in, JSON out. */
  ask<T = object>(path: string, body?: unknown, options?: RequestInit): Promise<{ status: number; value: T }>
  /** The same folders, a new process. */
  restart(signal?: NodeJS.Signals): Promise<Instance>
}

export async function startServer(
  args: string[] = [],
  folder = mkdtempSync(join(tmpdir(), 'qiravo-')),
): Promise<Instance> {
  const { server, address } = serve(inject('serverScript'), folder, args)
  const end = async (signal?: NodeJS.Signals) => {
    if (server.exitCode !== null || server.signalCode !== null) return
    server.kill(signal)
    await once(server, 'exit')
  }
  onTestFinished(async () => {
    await end()
    rmSync(folder, { recursive: true, force: true })
  })
  const base = (await address).replace(/\/$/, '')

  return {
    base,
    address: fromHouse(base),
    music: join(folder, 'music'),
    data: join(folder, 'data'),
    process: server,
    async ask<T>(path: string, body?: unknown, options: RequestInit = {}) {
      const method = body === undefined ? 'GET' : 'POST'
      const reply = await fetch(base + path, {
        method,
        body: body === undefined ? undefined : JSON.stringify(body),
        ...options,
      })
      return { status: reply.status, value: (await reply.json()) as T }
    },
    async restart(signal) {
      await end(signal)
      return startServer(args, folder)
    },
  }
}

export const login = (token: string) => ({ headers: { authorization: `Bearer ${token}` } })
