import { randomBytes } from 'node:crypto'
import { lstat, open, realpath, rename, rm, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setTimeout as after } from 'node:timers/promises'
import { nameOf, Refusal } from './http'
import type { Reader } from './jobs'
import { few } from './limits'
import { markOf } from './reading'
import { CONTENT, type Store } from './store'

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

/** Folder below the music for songs that people send, each under its id. */
export const UPLOADS = 'uploads'

type Entry = Pick<Song, 'path' | 'size' | 'mark'>
type Row = { id: string; path: string; mark: string; title: string | null; gone: number }

interface Folder {
  changed: number
  drive: number
  /** It and its files had been left alone for a while when it was read, so its time tells of every later change. */
  settled: boolean
  /** When its files were last looked at, ms. */
  read: number
  /** Everything in it, to see what was added within the same tick of the drive's clock. */
  names: string
  files: Entry[]
  folders: string[]
}

/** A file that was written this short a time ago may be on its way still, ms. */
const UNSETTLED = 10_000
/** Thousands of new files are not all looked at again for each request: that takes a tenth of the time at most. */
const REST = 10
const LONGEST_REST = 60_000
/** Files that were written in place don't show in their folder's time: everything is read again after this time, ms. */
const WHOLE = 600_000
/** Folders that the reading thread is asked for together. It takes one after the other: the drive has songs to read too. */
const AT_ONCE = 16
/** A request waits this long for the look that it sets off, ms. Then what is known will do. */
const PATIENCE = 1000
/** A first guess at how long a look takes, ms a song. */
const GUESS = 0.1
/** Players give up after twelve seconds. */
const LONGEST = 9000
/** New songs stored together: each time the disk has to confirm them. */
const BATCH = 200
/** So many songs tell whether their drive is there. */
const SAMPLES = 8

const KINDS = [...Object.keys(audioTypes), 'lrc']
const isLyric = ({ path }: Pick<Entry, 'path'>) => /\.lrc$/i.test(path)
const isUpload = ({ path }: Entry) => path.startsWith(`${UPLOADS}/`)
const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')))
/** What a mark says of the content. Many drives number their files anew whenever they are put in. */
const contentOf = (mark: string) => mark.slice(mark.indexOf('-') + 1)
const isAlike = (one: { mark: string } | null | undefined, other: Entry) =>
  one && contentOf(one.mark) === contentOf(other.mark)
const titleOf = (path: string) => nameOf(splitName(basename(path))?.name) || '没有名字的歌'

const { compare } = new Intl.Collator('zh-CN', { numeric: true })
/** Folder by folder, and by name within: files that were sent are called after their ids. */
const placeOf = ({ path, name }: Song) => path.slice(0, path.lastIndexOf('/') + 1) + name
const inOrder = (a: Song, b: Song) => compare(placeOf(a), placeOf(b)) || (a.id < b.id ? -1 : +(a.id > b.id))

const away = (more = {}) => new Refusal(503, '曲库文件夹读不到，请检查硬盘是否接好', more)

/** A file's new name is on the disk only when its folder is. Some systems open no folders, and see to it themselves. */
async function keepNames(dir: string) {
  const folder = await open(dir).catch(() => undefined)
  await folder?.sync().catch(() => {})
  await folder?.close()
}

export type Songs = ReturnType<typeof createSongs>

/** The songs and lyrics below the music folder. What the database knows is there at once, and the look at the folder goes
 *  on behind. There is no watcher: each question sets off a look at the time of every folder, which tells what was added,
 *  renamed or removed, also on drives of other machines. */
export function createSongs(root: string, store: Store, read: Reader) {
  const songs = load().sort(inOrder)
  const byId = new Map(songs.map((song) => [song.id, song]))
  const byPath = new Map(songs.map((song) => [song.path, song]))
  let version = 0

  let folders = new Map<string, Folder>()
  /** Nothing before the first look. */
  let lyrics: Entry[] | undefined
  /** The list is whole, though its files may not have been seen yet. */
  let isComplete = songs.length > 0
  /** An empty folder would be one without songs, not that of a drive that is away. */
  let isTrusted = false
  /** How long the last look took, ms. */
  let took = songs.length * GUESS
  let restsUntil = 0
  let witness: Song | undefined
  let lookedWhole = Date.now()
  const visiting = few(AT_ONCE)

  function load(): Song[] {
    // As one text: twenty thousand rows take much longer to come out.
    const row = store.get<{
      songs: string
    }>(`select json_group_array(json_array(id, path, mark, title)) as songs
      from songs where not gone`)
    const rows: [id: string, path: string, mark: string, title: string | null][] = JSON.parse(
      row?.songs ?? '[]',
    )
    // The real order takes long, except when it is nearly there. The database would read most of itself several times.
    rows.sort(([, a], [, b]) => (a < b ? -1 : 1))
    return rows.map(([id, path, mark, title]) => {
      const size = Number.parseInt(contentOf(mark), 10)
      return { id, name: title ?? titleOf(path), size, path, mark }
    })
  }

  /** Where a song or lyric lies. What was exchanged for a link is not followed: it may lead anywhere. */
  async function pathOf({ path }: { path: string }) {
    const [top, real] = await Promise.all([realpath(root), realpath(join(root, path))]).catch(() => [])
    if (!top || real !== join(top, path)) throw new Refusal(404, '文件不在了')
    return real
  }

  async function isThere(path: string) {
    try {
      const file = await lstat(await pathOf({ path }))
      return file.isFile() && file.size > 0
    } catch {
      return false
    }
  }

  /** Whether the drive is there, as a few of its songs tell: first the one that did so the last time. */
  async function isHere(some?: Song[]) {
    if (witness && byId.get(witness.id) === witness && (await isThere(witness.path))) return true
    const among = some ?? songs.filter(stands())
    for (let i = 0; i < SAMPLES; i++) {
      const song = among[Math.floor((i * among.length) / SAMPLES)]
      if (!song || !(await isThere(song.path))) continue
      witness = song
      return true
    }
    return false
  }

  /** Whether the folders are where they were: a mount point belongs to another drive. */
  async function isSameDrive() {
    for (const [path, { drive }] of folders) {
      const now = await stat(join(root, path)).catch(() => undefined)
      if (now ? now.dev !== drive : !path) return false
    }
    return true
  }

  /** Songs that tell whether a drive is there. Those that were sent may lie beneath its mount point, from a time when
   *  it was away. */
  const stands = () => (songs.every(isUpload) ? () => true : (file: Entry) => !isUpload(file))

  /** Touches only what is new in the list, and what goes. */
  function change(come: Song[], gone: Song[] = []) {
    const placeFor = (song: Song) => {
      let [from, to] = [0, songs.length]
      while (from < to) {
        const middle = (from + to) >> 1
        if (inOrder(songs[middle] as Song, song) < 0) from = middle + 1
        else to = middle
      }
      return from
    }
    for (const old of [...gone, ...come.flatMap(({ id }) => byId.get(id) ?? [])]) {
      const at = placeFor(old)
      songs.splice(songs[at] === old ? at : songs.indexOf(old), 1)
      byId.delete(old.id)
      byPath.delete(old.path)
    }
    for (const song of come) {
      songs.splice(placeFor(song), 0, song)
      byId.set(song.id, song)
      byPath.set(song.path, song)
    }
    version++
  }

  /** Gives files that are new or changed their ids: the one that a file had, also under another name, or a new one. */
  async function record(files: Entry[]) {
    const taken = new Set(files.map(({ path }) => path))
    // A file that was moved keeps its number or its name.
    const alike = ({ path, mark }: Entry) =>
      store
        .all<Row>(`select * from songs where ${CONTENT} = ? order by mark <> ?`, contentOf(mark), mark)
        .filter((row) => row.mark === mark || basename(row.path) === basename(path))
    // A file that is still at its old place too has two names: those are two songs.
    for (const file of files)
      if (!byPath.has(file.path))
        for (const old of alike(file)) if (!old.gone && (await isThere(old.path))) taken.add(old.path)

    const come: Song[] = []
    store.atomic(() => {
      for (const file of files) {
        const { path } = file
        const old =
          store.get<Row>('select * from songs where path = ?', path) ??
          alike(file).find((row) => !taken.has(row.path))
        const id = old?.id ?? newId(splitName(path)?.kind ?? '')
        // Its spectrum is kept by this mark.
        const mark = old && isAlike(old, file) ? old.mark : file.mark
        // Whoever gives the file another name names the song.
        const title = old && basename(old.path) === basename(path) ? old.title : null
        store.run('insert or replace into songs values (?, ?, ?, ?, 0)', id, path, mark, title)
        come.push({ id, name: title ?? titleOf(path), ...file, mark })
      }
    })
    change(come)
  }

  /** Gives back `kept` when its files are still the same. */
  async function readFolder(
    path: string,
    { changed, drive }: Pick<Folder, 'changed' | 'drive'>,
    kept?: Folder,
  ) {
    const now = Date.now()
    // Some clocks are ahead.
    const isNew = (time: number) => time > now - UNSETTLED && time < now + UNSETTLED
    let settled = !isNew(changed)
    const known = now < restsUntil ? kept?.names : undefined
    const { names, files: found, folders: within } = await read('list', join(root, path), KINDS, known)
    if (kept && !found) return kept

    const below = (name: string) => (path ? `${path}/${name}` : name)
    const files: Entry[] = []
    for (const { name, size, changed, mark } of found ?? []) {
      if (!(splitName(name) || isLyric({ path: name }))) continue
      if (isNew(changed)) settled = false
      if (size) files.push({ path: below(name), size, mark })
    }
    const folders = (within ?? []).map(below)
    const folder: Folder = {
      changed,
      drive,
      settled,
      read: now,
      names,
      files,
      folders,
    }
    const isSame =
      kept?.names === names &&
      kept.files.length === files.length &&
      kept.files.every(({ mark }, i) => mark === files[i]?.mark)
    return isSame ? Object.assign(kept, folder) : folder
  }

  /** Reads what has changed in the folder, or all of it, and brings the list in line. */
  async function refresh(isWhole = false) {
    let isChanged = false
    let fault: unknown
    const fresh: Entry[] = []

    async function recordFresh() {
      const files = fresh.splice(0)
      if (files.length)
        await record(files).catch((error) => {
          fault = error
          // The next look tries again.
          for (const { path } of files) folders.delete(folderOf(path))
        })
    }
    async function visit(path: string) {
      const stats = await read('look', join(root, path), !path)
      const old = folders.get(path)
      if (old && old.drive !== stats.drive) isTrusted = false
      const kept = old?.changed === stats.changed && !isWhole ? old : undefined
      const folder = kept?.settled ? kept : await readFolder(path, stats, kept)
      if (folder === old) return old
      isChanged = true
      // Another look may have been here meanwhile.
      if ((folders.get(path)?.read ?? 0) <= folder.read) folders.set(path, folder)
      fresh.push(...folder.files.filter((file) => !isLyric(file) && !isAlike(byPath.get(file.path), file)))
      if (fresh.length >= BATCH) await recordFresh()
      return folder
    }
    async function walk(path: string): Promise<void> {
      const folder = await visiting(() => visit(path))
      const next = (name: string) =>
        // One folder that can't be read doesn't hide the others.
        walk(name).catch(() => {
          if (folders.delete(name)) isChanged = true
        })
      if (isWhole) for (const name of folder.folders) await next(name)
      else await Promise.all(folder.folders.map(next))
    }

    try {
      await walk('')
    } catch (error) {
      isTrusted = false
      // What is known stays: the drive may come back.
      throw /ENOENT|ENOTDIR|EACCES|EIO|ENXIO|ENODEV|ESTALE|ENOTCONN|EHOSTDOWN/.test(String(error))
        ? away()
        : error
    }
    await recordFresh()
    if (isChanged || !isTrusted) await removeLost()
    isTrusted = isComplete = true
    if (!fault) return
    // The database can't note what is new, as on a full disk. The songs that are known play on.
    if (!songs.length) throw fault
    console.warn('The songs that are new stay away:', fault)
  }

  /** Takes songs off the list whose files are gone. */
  async function removeLost() {
    const seen = new Map<string, Folder>()
    const collect = (path: string) => {
      const folder = folders.get(path)
      if (folder) seen.set(path, folder)
      folder?.folders.forEach(collect)
    }
    collect('')
    const files = [...seen.values()].flatMap((folder) => folder.files)
    const found = files.filter((file) => !isLyric(file))
    if (!isTrusted && songs.length && !found.some(stands())) throw away({ isEmpty: true })

    folders = seen
    lyrics = files.filter(isLyric)
    const paths = new Set(found.map(({ path }) => path))
    const lost = new Set(songs.filter(({ path }) => !paths.has(path)))
    // Twice: a drive that went for a moment is there again when it is asked for.
    for (let i = 0; i < 2; i++) {
      // Files that came since the look began are there all the same.
      for (const song of lost) if (await isThere(song.path)) lost.delete(song)
      if (!lost.size) return
      const rest = songs.filter((song) => !lost.has(song))
      if (await (rest.length ? isHere(rest) : isSameDrive())) continue
      // It went in the middle of the look, and will bring all of them back.
      isTrusted = false
      throw away()
    }
    const gone = [...lost].filter((song) => byId.get(song.id) === song)
    store.atomic(() => {
      for (const { id } of gone) store.run('update songs set gone = 1 where id = ?', id)
    })
    change([], gone)
  }

  let running: Promise<void> | undefined
  let coming: Promise<void> | undefined
  /** A look that begins now. One that is under way may have missed what has changed since: then the next one. */
  function look() {
    async function run() {
      await running?.catch(() => {})
      const started = Date.now()
      running = refresh().finally(() => {
        took = Date.now() - started
        restsUntil = Math.max(restsUntil, Date.now() + Math.min(LONGEST_REST, REST * took))
      })
      coming = undefined
      await running
    }
    coming ??= run()
    return coming
  }

  const wait = (ms: number) => after(ms, false, { ref: false })
  const tooLong = () =>
    wait(LONGEST).then(() => {
      throw away()
    })

  /** Refuses while the drive is away: what is written then lands beneath it. */
  async function check() {
    if (!(await Promise.race([isHere(), tooLong()]))) await Promise.race([look(), tooLong()])
  }

  return {
    /** Looks at the folder as it is now. When that takes long, what is known will do, except for who `needsAll`. */
    async update(needsAll = false) {
      const looked = look().then(() => true)
      looked.catch(() => {}) // told to who waits for it
      if (Date.now() - lookedWhole > WHOLE) {
        // Behind the requests. Should it miss a change, the next look finds it.
        lookedWhole = Date.now()
        refresh(true).catch(() => {})
      }
      if (took < PATIENCE && (await Promise.race([looked, wait(PATIENCE)]))) return
      // Without any of its songs the look must tell whether the drive is there.
      const known = async () => {
        await (isComplete || running)
        return (await isHere()) || looked
      }
      const enough = needsAll ? looked : known()
      if (await Promise.race([enough, looked, wait(LONGEST)])) return
      // A first look at a large folder goes on: the songs that it has found by now.
      if (needsAll && !lyrics) throw new Refusal(503, '服务器正忙，请稍后再试')
      if (isComplete ? !needsAll : !songs.length) throw away()
    },
    check,
    /** The owner says that the folder is empty, and no drive is away. */
    async acceptEmpty() {
      folders.clear()
      isTrusted = true
      await look()
    },
    /** Takes in a song that was sent. `part` is its file, complete and on the same drive. */
    async add(part: string, id: string, name: string) {
      const path = `${UPLOADS}/${id}`
      const stats = await lstat(part)
      const file = { path, size: stats.size, mark: markOf(stats) }
      // The name first: a look that found the file without it would call the song after its id.
      store.run('insert into songs values (?, ?, ?, ?, 0)', id, path, file.mark, name)
      try {
        await rename(part, join(root, path))
        await keepNames(join(root, UPLOADS))
      } catch (error) {
        store.run('delete from songs where id = ?', id)
        throw error
      }
      change([{ id, name, ...file }])
    },
    /** Deletes a song's file too. */
    async remove(song: Song) {
      // Else it would come back with a drive that is away for a moment.
      if (!(await isThere(song.path))) await check()
      if (await isThere(song.path)) await rm(await pathOf(song))
      store.run('delete from songs where id = ?', song.id)
      if (byId.get(song.id) === song) change([], [song])
    },
    /** Gives a song another name. Its file keeps its own. `along`: what is stored under its name. */
    rename(id: string, name: string, along: () => void) {
      const song = byId.get(id)
      if (!song) return
      store.atomic(() => {
        store.run('update songs set title = ? where id = ?', name, id)
        along()
      })
      change([{ ...song, name }])
    },
    /** The list may still name songs whose files have gone. */
    isThere: ({ path }: Song) => isThere(path),
    /** Changes while somebody waits. */
    all: (): readonly Song[] => songs,
    get: (id: string) => byId.get(id),
    lyrics: () => lyrics ?? [],
    /** Counts up whenever a song has changed. */
    version: () => version,
    pathOf,
    root,
  }
}
