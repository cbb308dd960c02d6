import { _idb, openDatabase } from '../../core/db/db'
import { _zvDialog } from '../../core/dialog/dialog'
import { event } from '../../core/events'
import { setStatus } from '../../core/status/status'
import { onStoredElsewhere, store, storeJson } from '../../core/store'
import { _plBytes } from '../../core/text'
import { _plOnlineList } from '../../online/cloud_rows'
import { copiesDeleted, listChanged } from '../../songs/events'
import { _plKey } from '../../songs/key'
import { _plIdx, _plItems, currentItem, type PlaylistItem, setItems } from '../../songs/list'
import { _zvTitle } from '../../songs/tags'
import { _dlCacheMap, _dlProg, noteCached } from '../../storage/download_state'
import { isOwn, isTheirs, notBrought, saveLibrary } from '../../storage/library_record'
import { deleteBytes, deletes } from '../../storage/removed_songs'
import { isCurrent, whenLeft } from '../../storage/when_left'
import { _opfList, isInFolder, noteHeld, setGone } from '../../storage/whereabouts'
import { endDownload } from './download_cache'
import { deleteLater, keepCopy, toDelete } from './kept_copies'

// Frees the room of downloaded songs. Their rows, likes, recent plays, lyrics and counts stay, and so does the song in
// its library.

const rowOf = (key: string) => _plOnlineList.find(({ fkey }) => fkey === key)
const entryOf = (key: string) => _plItems.find((item) => _plKey(item) === key)

/** Which of these songs a library has too. One look at both lists, however long they are. */
function inLibrary(keys: Iterable<string>): string[] {
  const songs = new Set(_plOnlineList.map(({ fkey }) => fkey))
  for (const item of _plItems) {
    if (item.oid) songs.add(_plKey(item))
    if (isInFolder(item)) songs.delete(_plKey(item))
  }
  return [...keys].filter((key) => songs.has(key) && !_dlProg.has(key) && !isTheirs(key))
}

/** Songs of libraries with a copy here that may go. */
export const _plCacheKeys = () => inLibrary(new Set([..._dlCacheMap.keys(), ..._opfList.keys()]))

/** Bytes of the song's copy here, 0 without one. */
export function _plCacheSize(key: string): number {
  const state = _dlCacheMap.get(key)
  if (state?.status === 'partial') return state.bytes || state.size
  const stored = _opfList.get(key)?.size
  if (stored) return stored
  const item = entryOf(key)
  return (item?.oid && (item.size || item.file?.size)) || 0
}

const sizeOf = (keys: readonly string[]) => keys.reduce((sum, key) => sum + _plCacheSize(key), 0)

/** Deletes the copies once the user has agreed. */
export function _plCacheDeleteAsk(given: readonly string[]) {
  const keys = given.filter(Boolean)
  const [key = ''] = keys
  if (!key) return
  const song = keys.length === 1 ? (rowOf(key) ?? entryOf(key)) : undefined
  const size = _plBytes(sizeOf(keys))
  const what = song
    ? `「${_zvTitle(song) || song.name}」已下载到这台设备${size && `（${size}）`}`
    : `这 ${keys.length} 首已下载到这台设备${size && `，共约 ${size}`}`
  _zvDialog(
    `🗑 删除这${song ? '首' : ` ${keys.length} 首`}的本机缓存？`,
    `${what}。

删除后这台设备离线时听不了；云端歌还在，联网随时可以重新下载。
「喜欢」「最近播放」里的记录不会动。`,
    ['删除缓存', '取消'],
    [() => void _plCacheDeleteKeys(keys)],
  )
}

/** Copies were deleted because the user wanted it. */
export const cacheCleared = event('cacheCleared')

/** Deletes the copies without asking. */
export const _plCacheDeleteKeys = (keys: readonly string[]) => deletes(deleteCopies(keys))

async function deleteCopies(given: readonly string[]) {
  const keys = given.filter(Boolean)
  const sizes = new Map(keys.map((key) => [key, _plCacheSize(key)]))
  const playing = keys.filter(isCurrent)
  for (const key of keys) endDownload(key)
  playing.forEach(deleteWhenLeft)
  const gone = await deleteNow(keys.filter((key) => !playing.includes(key))).catch(() => [])

  const current = currentItem()
  const isGone = new Set(gone)
  // Only imports have an extension. Their `oid` says that the library has the song too, no more.
  const stays = (item: PlaylistItem) => !item.oid || item.ext || !isGone.has(_plKey(item)) || item === current
  const items = _plItems.filter(stays)
  setItems(items, current ? items.indexOf(current) : _plIdx)
  const done = [...playing, ...gone]
  // The user's own import of the same song now streams from the library.
  for (const key of done) {
    const [item, row] = [entryOf(key), rowOf(key)]
    if (item && row && !item.oid) Object.assign(item, { oid: row.id, lib: row._lib })
  }
  void saveLibrary().catch(() => {})
  cacheCleared()
  listChanged()
  const room = _plBytes(done.reduce((sum, key) => sum + (sizes.get(key) ?? 0), 0))
  setStatus(`🗑 已删除 ${done.length} 首的本机缓存${room && `，释放 ${room}`}；云端还在，随时可重新下载`)
}

/** The player reads from it. Should the page close first, the next start deletes it. */
function deleteWhenLeft(key: string) {
  deleteLater(key)
  delete entryOf(key)?.kept
  noteCached(key, null)
  noteHeld(key, null)
  whenLeft(key, () => {
    if (keepCopy(key)) void deleteNow([key]).catch(() => {})
  })
}

/** Tells other tabs what was cleared, and stays empty. */
const CLEARED_NOW = 'zv_copies_cleared'

/** Resolves to the songs of which nothing is stored here any more. What another tab has imported meanwhile stays. */
async function deleteNow(keys: readonly string[]) {
  const gone = await deleteBytes((meta) => notBrought(keys, meta))
  empty(gone)
  storeJson(CLEARED_NOW, gone)
  store(CLEARED_NOW, null)
  return gone
}

/** The songs' entries are as after a start without their bytes: the next play looks for them in the library. */
function empty(gone: readonly string[]) {
  const isGone = new Set(gone)
  for (const item of _plItems) if (isGone.has(_plKey(item))) whenLeft(_plKey(item), () => setGone(item))
}

export function startCacheDelete() {
  onStoredElsewhere([CLEARED_NOW], (value) => {
    const cleared: string[] = value ? JSON.parse(value) : []
    if (!cleared.length) return
    // What is just being imported here is not among them any more.
    const coming = new Set(_plItems.filter((item) => isOwn(item) && !item.kept).map(_plKey))
    const gone = cleared.filter((key) => !coming.has(key))
    for (const key of gone) {
      noteCached(key, null)
      noteHeld(key, null)
    }
    copiesDeleted(gone)
    empty(gone)
    listChanged()
  })
}

/** Deletes what was playing when its deletion was asked for and the page closed. Before anything looks for songs. */
export async function finishDeletions() {
  const keys = toDelete()
  if (!keys.length) return
  if (!_idb) await openDatabase()
  // What another page still uses waits for the next start.
  let free = keys
  const gone = await deleteBytes(async (meta) => {
    free = await notBrought(keys, meta)
    return free
  })
  for (const key of keys) if (gone.includes(key) || !free.includes(key)) keepCopy(key)
}
