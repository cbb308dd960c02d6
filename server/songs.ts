import { randomBytes } from 'node:crypto'
import { lstat, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { Refusal } from './http'
import type { Store } from './store'

/** Files that count as songs, and what browsers are told about them. */
export const audioTypes: Record<string, string> = {
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  flac: 'audio/flac',
  ogg: 'audio/ogg',
  opus: 'audio/ogg',
  wav: 'audio/wav',
  wma: 'audio/x-ms-wma',
}

export interface Song {
  /** Ends in the file's extension, by which players tell the format. */
  id: string
  name: string
  size: number
  /** Below the music folder. */
  path: string
  /** Changes with the file's content. */
  mark: string
}

/** Name and extension of an audio file; nothing for other files. */
export function splitName(file: string) {
  const [, name, kind = ''] = /^(.+)\.(\w+)$/s.exec(file) ?? []
  return name && Object.hasOwn(audioTypes, kind.toLowerCase())
    ? { name, kind: kind.toLowerCase() }
    : undefined
}

/** Players tell libraries apart by their ids: the same song must have another one in every library. */
export const newId = (kind: string) => `${randomBytes(8).toString('hex')}.${kind}`

interface Entry {
  path: string
  size: number
  mark: string
}

interface Folder {
  changed: number
  /** It and its files had been left alone for a while when it was read, so its time tells of every later change. */
  settled: boolean
  /** When its files were last looked at, and how long that took, ms. */
  read: number
  took: number
  /** Everything in it, to see what was added within the same tick of the drive's clock. */
  names: string
  files: Entry[]
  folders: string[]
}

/** A file that was written this short a time ago may be on its way still, ms. */
const UNSETTLED = 10_000
/** Thousands of new files are not all looked at again for each request: that takes a tenth of the time at most. */
const REST = 10
/** Files that were written in place don't show in their folder's time: everything is read again after this time, ms. */
const WHOLE = 600_000

export type Songs = ReturnType<typeof createSongs>

/** The songs and lyrics below the music folder. There is no watcher: each question first looks at the time of every
 *  folder, which tells what was added, renamed or removed, also on drives of other machines. */
export function createSongs(root: string, store: Store) {
  let folders = new Map<string, Folder>()
  let songs = new Map<string, Song>()
  let lyrics: Entry[] = []
  let version = 0
  let lookedWhole = 0
  let looking: Promise<void> | undefined
  /** Where the songs lie. */
  let drive = 0

  /** Gives back `kept` when its files are still the same. */
  async function readFolder(path: string, changed: number, kept?: Folder): Promise<Folder> {
    const now = Date.now()
    // Some clocks are ahead.
    const isNew = (time: number) => time > now - UNSETTLED && time < now + UNSETTLED
    let settled = !isNew(changed)
    const entries = await readdir(join(root, path), { withFileTypes: true })
    const names = entries.map(({ name }) => name).join('/')
    if (kept?.names === names && now - kept.read < REST * kept.took) return kept

    const below = (name: string) => (path ? `${path}/${name}` : name)
    const seen = entries.filter(({ name }) => !name.startsWith('.'))
    const found = await Promise.all(
      seen.map(async (entry): Promise<Entry | undefined> => {
        if (!entry.isFile() || !(splitName(entry.name) || /\.lrc$/i.test(entry.name))) return undefined
        const stat = await lstat(join(root, below(entry.name))).catch(() => undefined)
        if (!stat) return undefined
        if (isNew(stat.mtimeMs)) settled = false
        const mark = `${stat.ino}-${stat.size}-${stat.mtimeMs}`
        return stat.size ? { path: below(entry.name), size: stat.size, mark } : undefined
      }),
    )
    const files = found.filter((file) => file !== undefined)
    const folders = seen.filter((entry) => entry.isDirectory()).map(({ name }) => below(name))
    const folder = { changed, settled, read: now, took: Date.now() - now, names, files, folders }
    const isSame =
      kept?.names === names &&
      kept.files.length === files.length &&
      kept.files.every(({ mark }, i) => mark === files[i]?.mark)
    return isSame ? Object.assign(kept, folder) : folder
  }

  /** Reads what has changed below a folder into `seen`. */
  async function look(path: string, whole: boolean, seen: Map<string, Folder>): Promise<boolean> {
    const { mtimeMs } = await lstat(join(root, path))
    const old = folders.get(path)
    const kept = old?.changed === mtimeMs && !whole ? old : undefined
    const folder = kept?.settled ? kept : await readFolder(path, mtimeMs, kept)
    seen.set(path, folder)
    const below = await Promise.all(
      // One folder that can't be read doesn't hide the others.
      folder.folders.map((name) => look(name, whole, seen).catch(() => folders.has(name))),
    )
    return folder !== old || below.includes(true)
  }

  /** Gives every file its id: the one it had, also under another name, or a new one. */
  function index(files: Entry[]) {
    const rows = store.all<{ id: string; path: string; mark: string; title: string | null }>(
      'select * from songs',
    )
    const byPath = new Map(rows.map((row) => [row.path, row]))
    const here = new Set(files.map(({ path }) => path))
    const gone = new Map(rows.filter(({ path }) => !here.has(path)).map((row) => [row.mark, row]))
    const found: Song[] = []
    store.atomic(() => {
      for (const { path, size, mark } of files) {
        const { name, kind } = splitName(basename(path)) ?? { name: path, kind: '' }
        let row = byPath.get(path) ?? gone.get(mark)
        if (!row) {
          row = { id: newId(kind), path, mark, title: null }
          store.run('insert into songs values (?, ?, ?, null)', row.id, path, mark)
        } else if (row.path !== path || row.mark !== mark) {
          gone.delete(mark)
          // Whoever gives the file another name names the song.
          const title = basename(row.path) === basename(path) ? row.title : null
          row = { id: row.id, path, mark, title }
          store.run('update songs set path = ?, mark = ?, title = ? where id = ?', path, mark, title, row.id)
        }
        found.push({ id: row.id, name: row.title ?? name, size, path, mark })
      }
    })
    return found
  }

  /** Folder by folder, and by name within: files that were sent are called after their ids. */
  function inOrder(found: Song[]) {
    const { compare } = new Intl.Collator('zh-CN', { numeric: true })
    const places = new Map(
      found.map((song) => [song, song.path.slice(0, song.path.lastIndexOf('/') + 1) + song.name]),
    )
    found.sort((a, b) => compare(places.get(a) as string, places.get(b) as string))
    return new Map(found.map((song) => [song.id, song]))
  }

  async function refresh(whole: boolean) {
    const seen = new Map<string, Folder>()
    // What is known stays: the drive may come back.
    const away = () => new Refusal(503, '曲库文件夹读不到，请检查硬盘是否接好')
    const changed = await look('', whole, seen).catch((error) => {
      throw /ENOENT|ENOTDIR|EACCES|EIO|ENXIO|ENODEV|ESTALE|ENOTCONN|EHOSTDOWN/.test(String(error))
        ? away()
        : error
    })
    const { dev } = await lstat(root)
    const top = seen.get('')
    // A drive that was taken off leaves an empty folder of another drive.
    if (songs.size && dev !== drive && !top?.files.length && !top?.folders.length) throw away()
    drive = dev
    if (whole) lookedWhole = Date.now()
    if (!changed && seen.size === folders.size) return
    const files = [...seen.values()].flatMap((folder) => folder.files)
    const isLyric = ({ path }: Entry) => /\.lrc$/i.test(path)
    songs = inOrder(index(files.filter((file) => !isLyric(file))))
    lyrics = files.filter(isLyric)
    folders = seen
    version++
  }

  return {
    /** Looks at the folder as it is now. */
    async update() {
      // A look that is under way may have missed what has changed since.
      await looking?.catch(() => {})
      looking ??= refresh(!version)
        .catch((error) => {
          if (error instanceof Refusal || !version) throw error
          // The database can't note what is new, as on a full disk. The songs that are known play on.
          console.warn('The songs that are new stay away:', error)
        })
        .finally(() => {
          looking = undefined
        })
      await looking
      if (Date.now() - lookedWhole < WHOLE) return
      // Behind the requests. Should it miss a change, the next look finds it.
      lookedWhole = Date.now()
      refresh(true).catch(() => {})
    },
    /** Gives a song another name. Its file keeps its own. */
    rename(id: string, name: string) {
      store.run('update songs set title = ? where id = ?', name, id)
      songs = inOrder([...songs.values()].map((song) => (song.id === id ? { ...song, name } : song)))
      version++
    },
    all: () => [...songs.values()],
    get: (id: string) => songs.get(id),
    lyrics: () => lyrics,
    /** Counts up whenever anything has changed. */
    version: () => version,
    pathOf: ({ path }: { path: string }) => join(root, path),
    root,
  }
}
