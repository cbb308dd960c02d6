import { subscribe } from 'node:diagnostics_channel'
import { type StatsFs, statfsSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import type { Socket } from 'node:net'
import { cpus, freemem, totalmem } from 'node:os'
import { Refusal } from './http'

/** Bytes that all servers of this process have sent. */
export function countSent() {
  const open = new Set<Socket>()
  let ended = 0
  subscribe('net.server.socket', (message) => {
    const { socket } = message as { socket: Socket }
    open.add(socket)
    socket.once('close', () => {
      open.delete(socket)
      ended += socket.bytesWritten
    })
  })
  return () => [...open].reduce((sum, { bytesWritten }) => sum + bytesWritten, ended)
}

/** How busy the processors were since the last question, per cent; null at the first. */
export function processorUse() {
  let before = { busy: 0, all: 0 }
  return () => {
    const now = { busy: 0, all: 0 }
    for (const { times } of cpus()) {
      const all = Object.values(times).reduce((sum, time) => sum + time, 0)
      now.all += all
      now.busy += all - times.idle
    }
    const span = now.all - before.all
    const share = before.all && span > 0 ? Math.round((100 * (now.busy - before.busy)) / span) : null
    before = now
    return share
  }
}

export const memory = () => ({ total: totalmem(), free: freemem() })

/** Some network drives tell no sizes. */
const sizesOf = (disk?: StatsFs) =>
  disk?.blocks ? { total: disk.blocks * disk.bsize, free: disk.bavail * disk.bsize } : undefined

/** The disk below a folder; nothing where it cannot be asked. */
export const diskOf = async (dir: string) => sizesOf(await statfs(dir).catch(() => undefined))

const nearlyFull = () => new Refusal(507, '服务器的磁盘快满了，放不下更多内容')

/** Refuses a file that would take the room in which everything else is stored. */
export async function leaveSpare(dir: string, spare: number, size = 0) {
  const disk = await diskOf(dir)
  if (disk && disk.free - size < spare) throw nearlyFull()
}

/** The same for the folder of the database, which is written at once. */
export function mustHaveRoom(dir: string, spare: number) {
  const disk = spare ? sizesOf(statfsSync(dir)) : undefined
  if (disk && disk.free < spare) throw nearlyFull()
}

const MOST_LINES = 200

/** The latest warnings of this process, beside where they go anyway. */
export function keepWarnings() {
  const lines: string[] = []
  for (const level of ['warn', 'error'] as const) {
    const say = console[level]
    console[level] = (...words: unknown[]) => {
      say(...words)
      const text = words.map((word) => (word instanceof Error ? word.stack : String(word))).join(' ')
      lines.push(`${new Date().toISOString()} ${text.slice(0, 2000)}`)
      if (lines.length > MOST_LINES) lines.shift()
    }
  }
  return lines
}
