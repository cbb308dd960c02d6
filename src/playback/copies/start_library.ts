import { openDatabase } from '../../core/db/db'
import { fault } from '../../core/events'
import { _plLibReadyResolve, awaitSongs } from '../../storage/library_ready'
import { _opfEvictToBudget, _opfScan } from '../../storage/private_store'
import { _plRestoreLibrary } from '../../storage/restore'
import { finishDeletions } from './cache_delete'

/** A file store that never answers must not keep the library away. */
const STORE_MS = 8000

/** Brings the stored songs back, then opens the gate behind which the last playback and all writers wait. */
export async function _startupRestore() {
  awaitSongs()
  // Installed since the last import: now the browser agrees to keep the songs when its disk runs full.
  if (matchMedia('(display-mode: standalone)').matches) navigator.storage?.persist?.().catch(() => {})
  openDatabase().catch(() => {}) // the restore sees for itself
  const late = new Promise<void>((resolve) => setTimeout(resolve, STORE_MS))
  const guarded = (name: string, work: Promise<unknown>) =>
    Promise.race([work.catch((error) => fault(name, error)), late])
  await guarded('deletions', finishDeletions())
  // Both look for songs at the same time; the restore waits for the files' names in its middle.
  await _plRestoreLibrary(guarded('private store', _opfScan().then(_opfEvictToBudget)))
  _plLibReadyResolve()
}
