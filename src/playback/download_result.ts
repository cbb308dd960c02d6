import { _plAudioEl, loadSource, playsStored } from '../audio/element'
import { idbDel, idbGet, idbKeys } from '../core/db/db'
import { songStored } from '../songs/events'
import { _plIdx, _plItems, currentItem, indexOfKey, type PlaylistItem, setItems } from '../songs/list'
import { dropChunks } from '../storage/big_store'
import { _dlMetaKey, _dlSegKey, _PL_SEG, chunkLength, segIndex } from '../storage/chunks'
import { _plCaching } from '../storage/download_state'
import { isCurrent, releaseUrl, whenLeft } from '../storage/when_left'
import type { Download } from './download_cache'
import { _plPlayWithRetry } from './play'
import { fileUrl } from './sources/pieces'
import { _swStreamForget, _swStreamSeed, _swStreamUrl } from './sources/worker'

// What the play list gets of a download: the whole song, or its beginning.

type Song = Pick<Download, 'key' | 'name' | 'size' | 'oid' | 'lib'>

/** The list's entry for the song; a new one when nothing has played it yet. */
function entryFor({ key, name, size, oid, lib }: Song, file: File): PlaylistItem {
  let item = _plItems[indexOfKey(key)]
  if (!item) {
    item = { name, size: size || file.size }
    setItems([..._plItems, item], _plIdx)
  }
  item.oid ||= oid
  if (lib) item.lib ??= lib
  return item
}

function setFile(item: PlaylistItem, file: File) {
  const { url } = item
  item.file = file
  item.url = fileUrl(item)
  delete item.online
  delete item._dead
  return url
}

/** The whole song is stored: its entry plays this file from now on. */
export function giveSong(song: Song, file: File) {
  const item = entryFor(song, file)
  const old = setFile(item, file)
  const goesOn = !!item.partial && isCurrent(song.key) && playsStored()
  delete item.partial
  if (goesOn) continueWith(item)
  releaseUrl(song.key, old)
  songStored(item)
}

/** The player reads the beginning that was here so far, and would end with it. */
function continueWith(item: PlaylistItem) {
  const el = _plAudioEl()
  const { currentTime, paused } = el
  // On an iPhone the worker reads on in the chunks, which are complete now.
  if (item._swStream && !_swStreamSeed(item)) _swStreamForget(item)
  loadSource(item._swStream ? _swStreamUrl(item) : (item.url ?? ''), currentTime)
  if (!paused) _plPlayWithRetry(el)
}

/** A part of the song is stored: it plays offline as far as it goes. `renew`: also when an earlier part is in use. */
export async function giveBeginning(song: Download, renew: boolean) {
  const parts: BlobPart[] = []
  for (let i = 0; ; i++) {
    const chunk = await idbGet<BlobPart>('files', _dlSegKey(song.key, i))
    const length = chunkLength(chunk)
    if (chunk && length) parts.push(chunk)
    if (length < _PL_SEG) break
  }
  song.end.signal.throwIfAborted()
  const before = _plItems[indexOfKey(song.key)]
  if (!parts.length || (before?.file && !(before.partial && renew))) return
  const file = new File(parts, song.name || 'song', { type: 'audio/mpeg' })
  const item = entryFor(song, file)
  item.partial = true
  releaseUrl(song.key, setFile(item, file))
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
  if (currentItem()?._swStream && isCurrent(key)) whenLeft(key, () => _plCaching.has(key) || drop())
  else drop()
}
