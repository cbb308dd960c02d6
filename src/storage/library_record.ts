import { _idbReq, idbGet } from '../core/db/db'
import { store, stored } from '../core/store'
import { _plKey, nameOfKey, sizeOfKey } from '../songs/key'
import { _plItems, type PlaylistItem } from '../songs/list'
import { _plLibReady } from './library_ready'
import { keepSongs } from './removed_notes'

/** One element of the record `library`: a song that the next start brings back. */
export interface SongLibraryEntry {
  key: string
  name: string
  size: number
  /** The song's id in its library; empty for the user's own files. */
  oid: string
  /** Set while the bytes lie unloaded in the private file store. */
  opfKey: string
  /** The library that `oid` belongs to; unknown in older records. */
  lib?: string
  ext?: string
  kept?: PlaylistItem['kept']
}

/** Songs whose bytes are being stored although the list does not hold them as songs of this device (a download under
 *  way). The next start would take their bytes for leftovers if the record did not name them. */
const storing = new Map<string, SongLibraryEntry>()
export const isStoring = (key: string) => storing.has(key)
export const startStoring = (entry: SongLibraryEntry) => void storing.set(entry.key, entry)
export const endStoring = (key: string) => void storing.delete(key)

/** Every key that this page has restored or written. */
const known = new Set<string>()

function libraryEntry(item: PlaylistItem): SongLibraryEntry {
  const { name, file, size, oid = '', opfKey = '', lib, ext, kept } = item
  const entry = { key: _plKey(item), name, size: size || file?.size || 0, oid, opfKey }
  return { ...entry, ...(lib && { lib }), ...(ext && { ext }), ...(kept && { kept }) }
}

/** How many of the user's own songs this device had: the only thing that is left to know when the browser has
 *  cleared all of them away. */
const OWN = 'zv_own_songs'
export const ownSongs = () => Number(stored(OWN)) || 0

/** Writes the record from the play list. Resolves when it is safe. */
export async function saveLibrary(options?: IDBTransactionOptions) {
  await _plLibReady
  await writeLibrary(options)
}

/** Songs that were removed leave the record, also when this page has not restored it yet. */
export async function dropFromLibrary(keys: ReadonlySet<string>) {
  for (const key of keys) known.add(key)
  await _idbReq('meta', 'readwrite', async (meta) => {
    const before = await meta.get('library')
    if (Array.isArray(before))
      await meta.put(
        before.filter((entry) => !keys.has(entry?.key)),
        'library',
      )
  })
}

/** The restore's own way to write, before the gate is open. */
export async function writeLibrary(options?: IDBTransactionOptions) {
  const entries = ownEntries()
  for (const { key } of entries) known.add(key)
  keepSongs(entries.map(({ key }) => key))
  const all = await _idbReq(
    'meta',
    'readwrite',
    async (meta) => {
      // What this page has never seen was added by another tab, or the restore could not read it: it stays.
      const before = await meta.get('library')
      const others = Array.isArray(before)
        ? before.filter((entry) => entry?.key && !known.has(entry.key))
        : []
      await meta.put([...entries, ...others], 'library')
      return [...entries, ...others]
    },
    options,
  )
  store(OWN, String(all.filter(({ kept }) => kept === 'here').length))
}

function ownEntries() {
  const entries = _plItems.filter((item) => !item.online).map(libraryEntry)
  const listed = new Set(entries.map(({ key }) => key))
  for (const [key, entry] of storing) if (!listed.has(key)) entries.push(entry)
  return entries
}

/** Whether the record needs to be written at all: with thousands of songs that takes its time. */
export function describesList(record: readonly SongLibraryEntry[]) {
  const entries = ownEntries()
  const same = (a: SongLibraryEntry, b?: SongLibraryEntry) =>
    a.key === b?.key &&
    a.oid === b.oid &&
    a.opfKey === b.opfKey &&
    a.lib === b.lib &&
    a.size === b.size &&
    a.kept === b.kept
  return entries.length === record.length && entries.every((entry, i) => same(entry, record[i]))
}

/** Reads the record's elements as they are; none when there is no record yet. Rejects when it cannot be read. */
export async function readLibrary(): Promise<unknown[]> {
  const value = (await idbGet('meta', 'library')) ?? []
  if (!Array.isArray(value)) throw new Error('the library record is no list')
  return value
}

/** An element in its full form: older versions left ids and sizes out. Null when it names no song. */
export function asEntry(value: unknown): SongLibraryEntry | null {
  const { key, name, size, oid, opfKey, lib, ext, kept } = (value ?? {}) as Partial<SongLibraryEntry>
  if (typeof key !== 'string' || !key) return null
  const entry = {
    key,
    name: String(name || nameOfKey(key)),
    size: Number(size) || sizeOfKey(key),
    oid: oid ? String(oid) : '',
    opfKey: opfKey ? String(opfKey) : '',
  }
  return {
    ...entry,
    ...(lib && { lib: String(lib) }),
    ...(ext && { ext: String(ext) }),
    ...((kept === 'here' || kept === 'lost') && { kept }),
  }
}

/** The restore has dealt with these elements: from now on they stand in the list, or are gone. */
export function settleLibrary(entries: readonly SongLibraryEntry[]) {
  for (const { key } of entries) known.add(key)
}

const IMPORT = 'zv-import'
/** Other pages can see that songs are being stored: the record names them, and their bytes are still to come. */
export const whileImporting = <T>(work: () => Promise<T>): Promise<T> =>
  navigator.locks ? navigator.locks.request(IMPORT, { mode: 'shared' }, work) : work()
export const isImporting = async () =>
  !!(await navigator.locks?.query().catch(() => null))?.held?.some(({ name }) => name === IMPORT)
