import { databaseLost } from '../core/db/db'
import { keep } from '../core/db/kept'
import { StoredMap } from '../core/stored_map'
import { _plKey } from './key'
import type { PlaylistItem } from './list'

/** Where an imported song lay in the folder that the user chose, by song key. Kept apart from the song list, whose
 *  stored form is fixed. */
const _zvRelMap = new StoredMap(
  'zv_rel_v1',
  5000,
  (path) => (typeof path === 'string' && path ? path : undefined),
  keep,
)

const _zvRelSave = () => _zvRelMap.flush()
export function startImportPaths() {
  _zvRelMap.start()
  databaseLost.on(_zvRelSave)
}

export function _zvRelPut(key: string, rel: string) {
  if (key && rel) _zvRelMap.set(key, rel)
}

const _zvItemRel = (item: PlaylistItem) => _zvRelMap.get(_plKey(item)) ?? ''

/** The folder by which songs are grouped. */
export function _zvFolderName(item: PlaylistItem) {
  const path = _zvItemRel(item).replaceAll('\\', '/')
  if (!path) return '未分类'
  const end = path.lastIndexOf('/')
  return end < 0 ? path : path.slice(0, end) || '/'
}
