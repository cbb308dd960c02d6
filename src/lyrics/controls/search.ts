import { setStatus } from '../../core/status/status'
import { manualBeforeLookup } from '../apply'
import { holdSearched, LOOKUP } from '../clock'
import { hasLink, sendToLink } from '../link'
import { cloudSearch } from '../recognise'

/** False when nobody can be asked now, which it says. */
export function searchLyrics(query: string): boolean {
  if (!hasLink()) {
    void cloudSearch(query)
    return true
  }
  if (!sendToLink({ type: 'lookup_lyrics', query })) {
    setStatus('⚠ 未连上音频服务')
    return false
  }
  setStatus(`🔍 正在搜索: ${query}`)
  holdSearched(LOOKUP, manualBeforeLookup())
  return true
}
