import { idbDel, idbKeys } from '../core/db/db'
import { copiesDeleted } from '../songs/events'
import { _dlMetaKey, _lfMetaKey } from './chunks'
import { noteCached } from './download_state'
import { dropFromLibrary } from './library_record'
import { dropFiles, opfMetaKey } from './private_store'
import { keepSongs, removedSongs } from './removed_notes'
import { noteHeld } from './whereabouts'

/** The song that a key of the store `files` belongs to, when it is that of a chunk: `lf:song:0`, `dl:song:0`, or
 *  `song.s0` of older versions. */
const songOf = (key: string) => /^(?:lf|dl):(.*):\d+$/s.exec(key)?.[1] ?? /^(.*)\.s\d+$/s.exec(key)?.[1]

/** Deletes everything that would bring these songs back at the next start, but for the bytes that somebody else has, too.
 *  The more there are, the less each takes. What another page still uses stays noted, and goes later. `letGo`: until
 *  then the player reads from them. */
export async function deleteSongs(removed: readonly string[], letGo?: Promise<void>) {
  if (!removed.length) return
  const keys = await dropFromLibrary(new Set(removed))
  const gone = new Set(keys)
  keepSongs(removed.filter((key) => !gone.has(key)))
  await letGo
  const files = (await idbKeys('files')).filter((key) => gone.has(key) || gone.has(songOf(key) ?? ''))
  // One that was imported anew meanwhile is no longer meant.
  const noted = new Set(removedSongs())
  const meant = (key: string) => noted.has(key) || noted.has(songOf(key) ?? '')
  await idbDel('files', files.filter(meant))
  const left = keys.filter((key) => noted.has(key))
  const records = new Set(await idbKeys('meta'))
  const forget = (named: string[]) =>
    idbDel(
      'meta',
      named.filter((key) => records.has(key)),
    )
  await forget(left.flatMap((key) => [_dlMetaKey(key), _lfMetaKey(key)]))
  const done = await dropFiles(left)
  await forget(done.map(opfMetaKey))
  for (const key of done) {
    noteCached(key, null)
    noteHeld(key, null)
  }
  copiesDeleted(done)
  keepSongs(done)
}
