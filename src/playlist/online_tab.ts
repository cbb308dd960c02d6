import { _plOnlineList } from '../playback/neighbours'
import { _plSortByOrder } from './list_state'
import { listNotice } from './notice'
import type { Page } from './render'
import { cloudRow } from './views'

/** The library's songs in the order shown. */
export const _plOnlineShownList = () => _plSortByOrder(_plOnlineList, 'online', ({ fkey }) => fkey)

/** What the online tab shows. Whoever changes it fires `listChanged`. */
export function _plOnlinePage(): Page {
  if (!_plOnlineList.length) return { rows: [], notice: listNotice(['官方云曲库还是空的']) }
  return { rows: _plOnlineShownList().map(cloudRow) }
}
