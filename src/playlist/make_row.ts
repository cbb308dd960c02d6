import { copyOf } from '../core/markup'
import { _zvCountOf, _zvRecentMode } from '../playback/heard/statistics'
import { _plSrcBlocked } from '../playback/reach'
import { _plNextMarkKey } from '../playback/transport'
import { _plIsLiked } from '../songs/favourites'
import { _plKey } from '../songs/key'
import { _plIdx, currentItem } from '../songs/list'
import { _zvTitle } from '../songs/tags'
import { _dlCacheMap } from '../storage/download_state'
import { _plQueryRaw, _plTab } from './list_state'
import { _plCover, _plSizeEl, _plSourceLine, _plTextBlock, isSilent } from './row'
import { _plSelected, _plSelMode } from './selection'
import type { ViewRow } from './views'

/** The song that carries the mark of the next one. */
let nextKey = ''
/** Looked up once for all rows of a drawing. */
export function markNext() {
  nextKey = _plNextMarkKey()
}

/** The song whose menu is open. */
let menuKey = ''
export function markMenu(key: string) {
  menuKey = key
}

/** The element of a row. What a tap does is in `row_tap`. */
export function _plMakeRow({ it, idx, cloud }: ViewRow) {
  const el = copyOf('plRowMarkup', '.pl-item')
  const key = _plKey(it)
  const current = currentItem()
  const active = cloud ? !!current && key === _plKey(current) : idx === _plIdx
  const blocked = _plSrcBlocked(it)

  el.dataset.key = key
  if (cloud) el.dataset.cloud = '1'
  el.classList.toggle('active', active)
  el.classList.toggle('ctx-on', key === menuKey)
  el.classList.toggle('blocked', blocked || (!cloud && isSilent(it)))
  if (active) el.setAttribute('aria-current', 'true')
  el.ariaLabel = [_zvTitle(it), _plSourceLine(it, !!cloud)].join('，')
  el.setAttribute('aria-describedby', _plSelMode ? 'plRowPicks' : 'plRowPlays')
  if (_plSelMode) {
    el.classList.toggle('picked', _plSelected.has(key))
    el.append(copyOf('plRowMarkup', '.pl-chk'))
  }
  el.append(_plCover(it, active, _plIsLiked(it)), _plTextBlock(it, !!cloud))

  const badge = (text: string) => {
    const one = copyOf('plRowMarkup', '.pl-partial')
    one.textContent = one.title = text
    el.append(one)
  }
  if (!cloud && !active && !_plSelMode && key === nextKey) el.append(copyOf('plRowMarkup', '.pl-next'))
  const end = _plSizeEl(it, !!cloud)
  if (end) el.append(end)
  const plays = _plTab === 'recent' && _zvRecentMode === 'top' && _zvCountOf(key)
  if (plays) badge(`🔥 ${plays} 次`)
  if (blocked) badge(`⛔ 来源曲库已断开${cloud ? '' : '（未缓存完）'}`)
  if (!cloud && it.partial) badge(`🕓 已缓存 ${cachedPercent(key)}%`)
  // The recent songs have their own order, and of a search's hits nobody sees the neighbours.
  const sortable = _plTab !== 'recent' && !_plQueryRaw && (!cloud || _plTab === 'online')
  if (_plSelMode && sortable) el.append(copyOf('plRowMarkup', '.pl-drag'))
  return el
}

function cachedPercent(key: string) {
  const state = _dlCacheMap.get(key)
  if (state?.status !== 'partial' || !state.size) return 0
  return Math.min(100, Math.round((state.bytes / state.size) * 100))
}
