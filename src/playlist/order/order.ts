import { _plSrcKeysSync } from '../../playback/transport'
import { listChanged } from '../../songs/events'
import { _plKey } from '../../songs/key'
import { _plItems, currentItem, setItems } from '../../songs/list'
import { saveLibrary } from '../../storage/library_record'
import { _plOrder, _plSortByOrder, storeOrder, type Tab } from '../list_state'

/** Keeps the order that the user has given a tab (`setOrder`): at the next start, and for the song after this one. */
export function saveOrder(tab: Tab) {
  storeOrder()
  if (tab === 'all') _plSyncItemsToOrder()
  _plSrcKeysSync()
  listChanged()
}

/** The play list itself stands in the order of the tab that shows all of it. */
function _plSyncItemsToOrder() {
  if (!_plOrder.all?.length) return
  const items = _plSortByOrder(_plItems, 'all', _plKey)
  if (items.every((item, i) => item === _plItems[i])) return
  const current = currentItem()
  setItems(items, current ? items.indexOf(current) : -1)
  void saveLibrary().catch(() => {})
}
