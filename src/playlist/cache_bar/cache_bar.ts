import { copyOf, part } from '../../core/markup'
import { opensOffline } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { _plBytes } from '../../core/text'
import { _plCacheDeleteAsk, _plCacheKeys, _plCacheSize } from '../../playback/copies/cache_delete'

/** It comes when the tab is opened: later it would push the rows away from under a finger. */
let stands = false

/** The bar above the online tab's list: how many of its songs are on this device, and the way to free their room.
 *  Nothing when there are none. */
export function cacheBar(opens: boolean): HTMLElement | undefined {
  const keys = _plCacheKeys()
  if (opens) stands = keys.length > 0
  if (!stands || !keys.length) return
  const bar = copyOf('cacheBarMarkup')
  const size = _plBytes(keys.reduce((sum, key) => sum + _plCacheSize(key), 0))
  part('#plCacheBarTx', bar).textContent =
    `本机缓存 ${keys.length} 首${size && ` · ${size}`}${opensOffline ? '（离线也能听）' : ''}`
  part('#plCacheBarClear', bar).onclick = (e) => {
    e.stopPropagation()
    const now = _plCacheKeys()
    if (now.length) return _plCacheDeleteAsk(now)
    bar.remove()
    setStatus('● 本机没有可清理的离线缓存')
  }
  return bar
}
