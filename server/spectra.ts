import { createHash } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { open, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { BANDS, HEAD } from './bands'
import { Refusal } from './http'
import { runJob, type TableFile } from './jobs'
import { few } from './limits'
import { leaveSpare } from './machine'
import type { Song } from './song'
import type { Songs } from './songs'

/** Nobody waits for the hour-long mix that somebody else plays. */
const AT_ONCE = 2
/** Players ask each second: a full disk would keep the machine decoding for nothing. */
const PAUSE = 30_000

interface Table {
  file: string
  n: number
  fps: number
}

export type Spectra = ReturnType<typeof createSpectra>

/** Spectrum tables, made when they are first asked for and kept until the song changes. */
export function createSpectra(dir: string, songs: Songs, spare: number) {
  if (!existsSync(dir)) mkdirSync(dir)
  const waiting: { song: Song; file: string }[] = []
  /** Until when a table is not tried again, ms. */
  const failed = new Map<string, number>()
  const making = new Set<string>()

  const names = new WeakMap<Song, string>()
  function nameOf(song: Song) {
    const kept = names.get(song)
    if (kept) return kept
    const name = `${song.id}-${createHash('sha256').update(song.mark).digest('hex').slice(0, 8)}`
    names.set(song, name)
    return name
  }
  const fileOf = (song: Song) => join(dir, nameOf(song))

  /** Bytes of each table by its file's name. A table never changes: one that is made anew was removed before. */
  let known = { changed: 0, sizes: new Map<string, number>() }
  async function sizes() {
    const { mtimeMs: changed } = await stat(dir)
    // A clock's tick may hold several changes.
    if (changed !== known.changed || changed > Date.now() - 2000) {
      const old = known.sizes
      const sizeOf = async (name: string): Promise<[string, number]> => [
        name,
        old.get(name) ?? (await stat(join(dir, name)).catch(() => ({ size: 0 }))).size,
      ]
      const names = (await readdir(dir)).filter((name) => !name.endsWith('.part'))
      // Few at a time: the disk has songs to read too.
      const looking = few(AT_ONCE)
      known = { changed, sizes: new Map(await Promise.all(names.map((name) => looking(() => sizeOf(name))))) }
    }
    const { sizes } = known
    return { changed, of: (song: Song) => sizes.get(nameOf(song)) ?? 0 }
  }

  async function read(file: string): Promise<Table | undefined> {
    const handle = await open(file).catch(() => undefined)
    if (!handle) return undefined
    try {
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(HEAD), 0, HEAD, 0)
      const [n, fps] = [buffer.readUInt32LE(0), buffer.readUInt32LE(4) / 1000]
      // A power cut may leave a file without its content.
      return bytesRead === HEAD && n && (await handle.stat()).size === HEAD + n * BANDS
        ? { file, n, fps }
        : undefined
    } finally {
      await handle.close()
    }
  }

  const forget = async (id: string) => {
    for (const name of await readdir(dir))
      if (name.startsWith(`${id}-`)) await rm(join(dir, name), { force: true })
  }

  /** The song asked for last goes first: that is the one that plays. */
  async function work() {
    if (making.size >= AT_ONCE) return
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const { song, file } = next
      making.add(file)
      try {
        await forget(song.id)
        await leaveSpare(dir, spare)
        await runJob({ kind: 'table', file: await songs.pathOf(song), out: file })
      } catch (error) {
        console.warn(`No spectrum of ${song.path}: ${(error as Error).message}`)
        // A drive that is away or full is no fault of the song.
        const isDrive =
          error instanceof Refusal || /^E[A-Z]+$/.test((error as NodeJS.ErrnoException).code ?? '')
        failed.set(file, isDrive ? performance.now() + PAUSE : Number.POSITIVE_INFINITY)
        await forget(song.id).catch(() => {})
      }
      making.delete(file)
    }
  }

  return {
    /** The song's table; "soon" while it is being made, nothing when the song can't be decoded. */
    async get(song: Song): Promise<Table | 'soon' | undefined> {
      const file = fileOf(song)
      const table = await read(file)
      if (table) return table
      if ((failed.get(file) ?? 0) > performance.now()) return undefined
      const at = waiting.findIndex((other) => other.file === file)
      if (at >= 0) waiting.push(...waiting.splice(at, 1))
      else if (!making.has(file)) waiting.push({ song, file })
      work()
      return 'soon'
    },
    /** File with the sketches of all tables. */
    sketches: `${dir}.sketches`,
    /** Those songs whose table is there. */
    async ready(among: readonly Song[]): Promise<TableFile[]> {
      const names = new Set(await readdir(dir))
      return among
        .map((song): TableFile => [song.id, fileOf(song)])
        .filter(([, file]) => names.has(file.slice(dir.length + 1)))
    },
    /** Removes a song's table, so that the next question makes a new one. Not while one is being made: false. */
    async drop(song: Song) {
      const file = fileOf(song)
      if (making.has(file)) return false
      failed.delete(file)
      await forget(song.id)
      return true
    },
    /** What is there, for the owner: 0 for a song without a table. */
    sizes,
    forget,
  }
}
