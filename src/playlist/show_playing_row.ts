import { _rotRect } from '../core/page'
import { songTime } from '../playback/position'
import { _plKey } from '../songs/key'
import { currentItem } from '../songs/list'
import { _plCurKeys, _plTab, listEl } from './list_state'
import { listRows } from './render'

const FLASH_MS = 1250
const SEEN_PX = 2

/** Scrolls the list to the row of the playing song, unless it is in sight, and lets it flash. */
export function showPlayingRow() {
  const item = currentItem()
  if (!item || !(songTime() > 0.25) || (_plTab !== 'all' && _plTab !== 'recent')) return
  const list = listEl()
  const place = (el: Element) => _rotRect(el.getBoundingClientRect())
  const seen = place(list)
  const active = list.querySelector('.pl-item.active')
  const now = active && place(active)
  if (now && now.bottom > seen.top + SEEN_PX && now.top < seen.bottom - SEEN_PX) return
  const index = _plCurKeys.indexOf(_plKey(item))
  const row = index < 0 ? undefined : listRows.reveal(index, true)
  if (!row) return
  row.classList.add('pl-flash')
  setTimeout(() => row.classList.remove('pl-flash'), FLASH_MS)
}
