import { setStatus } from '../../core/status/status'
import { hasLink, lookFor } from '../link'
import { cloudSearch } from '../recognise'

/** False when nobody can be asked now, which it says. */
export function searchLyrics(query: string): boolean {
  if (!hasLink()) {
    void cloudSearch(query)
    return true
  }
  if (!lookFor({ type: 'lookup_lyrics', query })) {
    setStatus('⚠ 未连上音频服务')
    return false
  }
  setStatus(`🔍 正在搜索: ${query}`)
  return true
}
