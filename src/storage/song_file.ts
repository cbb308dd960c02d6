import { idbGet } from '../core/db/db'
import { _bc } from '../core/runlog/breadcrumbs'
import type { PlaylistItem } from '../songs/list'
import { isWholeMeta } from './big_store'
import { _LF_SEG, _lfMetaKey, _lfSegKey, chunkLength } from './chunks'
import { noteCached } from './download_state'
import { folderFile } from './folder'
import { _opfRemove, _opfSongsDir, opfFile } from './private_store'
import { hasFile, noteHeld } from './whereabouts'

// Stored songs come back at the start as entries without bytes. These fetch the bytes when somebody needs them.

/** What came of a look for a song's bytes. `empty`: none are in its file, which cannot be used again. `locked`: the
 *  user does not let the page read the folder where they are. */
export type Found = 'ready' | 'empty' | 'gone' | 'unreadable' | 'no store' | 'locked'

/** Gives the entry its file, from wherever it is stored. */
export async function loadFile(item: PlaylistItem): Promise<Found> {
  if (item.file) return 'ready'
  if (item.dirFile) {
    const found = await fromFolder(item, item.dirFile)
    if (found === 'ready' || !(item.opfKey || item.idbKey || item.lfKey)) return found
  }
  if (item.opfKey) {
    const found = await fromPrivateStore(item, item.opfKey)
    if (found === 'ready' || !(item.idbKey || item.lfKey)) return found
  }
  try {
    return await (item.idbKey ? fromDatabase(item, item.idbKey) : fromChunks(item, item.lfKey))
  } catch {
    return 'unreadable'
  }
}

async function fromFolder(item: PlaylistItem, name: string): Promise<Found> {
  const file = await folderFile(name, true)
  if (item.file) return 'ready'
  if (file === 'locked') return file
  if (!file?.size) return 'gone'
  hasFile(item, file)
  return 'ready'
}

async function fromPrivateStore(item: PlaylistItem, key: string): Promise<Found> {
  const file = await opfFile(key)
  if (item.file) return 'ready'
  if (!file) {
    if (!(await _opfSongsDir())) return 'no store'
    // So that the song may be imported or downloaded again.
    noteHeld(key, null)
    noteCached(key, null)
    return 'gone'
  }
  if (!file.size) {
    _bc('hydrate opf BAD size=0 → clear')
    await _opfRemove(key)
    return 'empty'
  }
  hasFile(item, file)
  _bc(`hydrate opf size=${file.size}`)
  return 'ready'
}

async function fromDatabase(item: PlaylistItem, key: string): Promise<Found> {
  const file = await idbGet('files', key)
  if (item.file) return 'ready'
  if (!(file instanceof Blob)) return 'gone'
  if (!file.size) return 'empty'
  hasFile(item, file as File)
  _bc(`hydrate idb size=${file.size}`)
  return 'ready'
}

async function fromChunks(item: PlaylistItem, key = ''): Promise<Found> {
  const file = key && (await fileOfChunks(key, item.name))
  if (!file) return 'gone'
  hasFile(item, file)
  _bc(`hydrate lf chunks=${Math.ceil(file.size / _LF_SEG)}`)
  return 'ready'
}

/** The song's file from wherever it is, without giving it to the entry; null when it is not to be had. */
export async function storedFile({
  file: own,
  dirFile,
  idbKey,
  lfKey,
  opfKey,
  name,
}: PlaylistItem): Promise<File | null> {
  if (own) return own
  try {
    const inFolder = dirFile && (await folderFile(dirFile))
    if (inFolder instanceof File && inFolder.size) return inFolder
    const file = idbKey
      ? await idbGet('files', idbKey)
      : lfKey
        ? await fileOfChunks(lfKey, name)
        : opfKey && (await opfFile(opfKey))
    return file instanceof Blob && file.size ? (file as File) : null
  } catch {
    return null
  }
}

/** Makes one file of a song's chunks. No byte is copied. */
async function fileOfChunks(key: string, name: string) {
  const meta = await idbGet('meta', _lfMetaKey(key))
  if (!isWholeMeta(meta)) return null
  const chunks: BlobPart[] = []
  for (let c = 0; c < meta.chunks; c++) {
    const chunk = await idbGet('files', _lfSegKey(key, c))
    if (!chunkLength(chunk)) return null
    chunks.push(chunk as BlobPart)
  }
  return new File(chunks, name || 'song', { type: meta.type || 'audio/mpeg' })
}
