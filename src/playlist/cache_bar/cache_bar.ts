import { copyOf, part } from '../../core/markup'
import { setStatus } from '../../core/status/status'
import { _plBytes } from '../../core/text'
import { _plCacheDeleteAsk, _plCacheKeys, _plCacheSize } from '../../storage/cache_delete'

/** The bar above the online tab's list: how many of its songs are on this device, and the way to free their room. */
export function cacheBar(): HTMLElement {
  const bar = copyOf('cacheBarMarkup')
  part('#plCacheBarClear', bar).onclick = (e) => {
    e.stopPropagation()
    const keys = _plCacheKeys()
    if (keys.length) return _plCacheDeleteAsk(keys)
    bar.hidden = true
    setStatus('● 本机没有可清理的离线缓存')
  }
  return bar
}

/** Call it with every drawing of a list. `wanted`: the online tab is shown, and nothing is being selected in it. */
export function _plCacheBarSync(wanted: boolean) {
  const bar = document.getElementById('plCacheBar')
  if (!bar) return
  const keys = wanted ? _plCacheKeys() : []
  bar.hidden = !keys.length
  if (!keys.length) return
  const size = _plBytes(keys.reduce((sum, key) => sum + _plCacheSize(key), 0))
  part('#plCacheBarTx', bar).textContent = `本机缓存 ${keys.length} 首${size && ` · ${size}`}（离线也能听）`
}
