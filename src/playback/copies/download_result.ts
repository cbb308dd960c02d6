import { playerAudio, playsStored } from '../../audio/element'
import { idbDel, idbGet, idbKeys } from '../../core/db/db'
import { whose } from '../../core/server/whose'
import { songStored } from '../../songs/events'
import { _plIdx, _plItems, indexOfKey, type PlaylistItem, setItems } from '../../songs/list'
import { dropChunks } from '../../storage/big_store'
import { _dlMetaKey, _dlSegKey, _PL_SEG, chunkLength, segIndex } from '../../storage/chunks'
import { _plCaching } from '../../storage/download_state'
import { isCurrent, whenLeft } from '../../storage/when_left'
import { hasDownload, liesInFolder } from '../../storage/whereabouts'
import { give, goOnWith } from '../player'
import { playerTime } from '../position'
import { sourceOf } from '../sources/source_of'
import { whole } from '../sources/whole'
import { playsFromWorker, streamed } from '../sources/worker'

// What the play list gets of a download: the whole song, or its beginning.

/** The song that was downloaded. */
export interface Song {
  key: string
  name: string
  size: number
  oid: string
  lib?: string
  /** The account that began it. */
  owner: string
}

/** The list's entry for the song; a new one when nothing has played it yet. After another login it is found when its
 *  owner is back. */
function entryFor({ key, name, size, oid, lib, owner }: Song, file: File): PlaylistItem {
  let item = _plItems[indexOfKey(key)]
  if (!item) {
    item = { name, size: size || file.size }
    if (owner === whose()) setItems([..._plItems, item], _plIdx)
  }
  item.oid ||= oid
  if (lib) item.lib ??= lib
  return item
}

/** The whole song is stored: its entry plays this file from now on. */
export function giveSong(song: Song, file: File, dirFile?: string) {
  const item = entryFor(song, file)
  const fromPart = !!item.partial && playsStored()
  hasDownload(item, file)
  if (isCurrent(song.key)) continueWith(item, fromPart)
  if (dirFile) liesInFolder(item, dirFile)
  songStored(item)
}

/** `fromPart`: the player reads the beginning that was here so far, and would end with it. */
function continueWith(item: PlaylistItem, fromPart: boolean) {
  // On an iPhone the worker reads on in the chunks, which are complete now.
  const source = playsFromWorker() ? streamed(item) : whole(item)
  if (fromPart) give(source, playerTime(), !playerAudio.paused)
  else goOnWith(source)
}

/** A part of the song is stored: it plays offline as far as it goes. `renew`: also when an earlier part is in use. */
export async function giveBeginning(song: Song, signal: AbortSignal, renew: boolean) {
  const parts: BlobPart[] = []
  for (let i = 0; ; i++) {
    const chunk = await idbGet<BlobPart>('files', _dlSegKey(song.key, i))
    const length = chunkLength(chunk)
    if (chunk && length) parts.push(chunk)
    if (length < _PL_SEG) break
  }
  signal.throwIfAborted()
  const before = _plItems[indexOfKey(song.key)]
  if (!parts.length || (before?.file && !(before.partial && renew))) return
  const file = new File(parts, song.name || 'song', { type: 'audio/mpeg' })
  const item = entryFor(song, file)
  hasDownload(item, file, true)
  // The stream may fail: then this is there.
  if (isCurrent(song.key) && !playsStored()) goOnWith(sourceOf(item))
}

/** Deletes what an earlier attempt left behind the song's present end: it would play at the wrong place. */
export async function dropBehind(key: string, bytes: number) {
  const record = _dlMetaKey(key)
  const keys = await idbKeys('files', `${record}:`)
  await idbDel(
    'files',
    keys.filter((one) => segIndex(record, one) * _PL_SEG >= bytes),
  )
}

/** Deletes the chunks of a download, unless the worker streams from them. */
export function dropDownload(key: string) {
  const drop = () => void dropChunks(_dlMetaKey(key)).catch(() => {})
  if (isCurrent(key) && playsFromWorker()) whenLeft(key, () => _plCaching.has(key) || drop())
  else drop()
}
