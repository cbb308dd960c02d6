import { _idb, idbDelete, openDatabase } from '../../core/db/db'
import { _zvDialog } from '../../core/dialog/dialog'
import { event } from '../../core/events'
import { setStatus } from '../../core/status/status'
import { _plBytes } from '../../core/text'
import { _plOnlineList } from '../../online/cloud_rows'
import { copiesDeleted, listChanged } from '../../songs/events'
import { _plKey } from '../../songs/key'
import { _plIdx, _plItems, currentItem, setItems } from '../../songs/list'
import { _zvTitle } from '../../songs/tags'
import { dropChunks } from '../../storage/big_store'
import { _dlMetaKey, _lfMetaKey } from '../../storage/chunks'
import { _dlCacheMap, _dlProg, noteCached } from '../../storage/download_state'
import { broughtSongs, isTheirs, saveLibrary } from '../../storage/library_record'
import { _opfRemove } from '../../storage/private_store'
import { deletes } from '../../storage/removed_songs'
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

async function deleteCopies(keys: readonly string[]) {
  let count = 0
  let freed = 0
  for (const key of keys.filter(Boolean)) {
    const size = _plCacheSize(key)
    try {
      await deleteCopy(key)
      count++
      freed += size
    } catch {}
  }
  void saveLibrary().catch(() => {})
  cacheCleared()
  listChanged()
  const room = _plBytes(freed)
  setStatus(`🗑 已删除 ${count} 首的本机缓存${room && `，释放 ${room}`}；云端还在，随时可重新下载`)
}

async function deleteCopy(key: string) {
  endDownload(key)
  if (isCurrent(key)) {
    // The player reads from it. Should the page close first, the next start does it.
    deleteLater(key)
    delete entryOf(key)?.kept
    noteCached(key, null)
    noteHeld(key, null)
    whenLeft(key, () => {
      if (keepCopy(key))
        void deleteBytes(key)
          .then(() => empty(key))
          .catch(() => {})
    })
  } else {
    await deleteBytes(key)
    empty(key)
    const current = currentItem()
    // Only imports have an extension. Their `oid` says that the library has the song too, no more.
    const items = _plItems.filter((item) => !item.oid || item.ext || _plKey(item) !== key || item === current)
    setItems(items, current ? items.indexOf(current) : _plIdx)
  }
  // The user's own import of the same song now streams from the library.
  const [item, row] = [entryOf(key), rowOf(key)]
  if (item && row && !item.oid) Object.assign(item, { oid: row.id, lib: row._lib })
}

/** Nothing of the song is stored here any more. Rejects while another page uses its file. */
export async function deleteBytes(key: string) {
  for (const record of [_dlMetaKey(key), _lfMetaKey(key)]) await dropChunks(record)
  await idbDelete('files', key)
  if (!(await _opfRemove(key))) throw new Error('the file is in use')
  noteCached(key, null)
  copiesDeleted([key])
}

/** The song's entry is as after a start without its bytes: the next play looks for them in the library. */
function empty(key: string) {
  const item = entryOf(key)
  if (item) setGone(item)
}

/** Deletes what was playing when its deletion was asked for and the page closed. Before anything looks for songs. */
export async function finishDeletions() {
  const keys = toDelete()
  if (!keys.length) return
  if (!_idb) await openDatabase()
  // Somebody may have imported it since.
  const brought = await broughtSongs()
  for (const key of keys) {
    // What another page still uses waits for the next start.
    await (brought.has(key) ? Promise.resolve() : deleteBytes(key)).then(
      () => keepCopy(key),
      () => {},
    )
  }
}
