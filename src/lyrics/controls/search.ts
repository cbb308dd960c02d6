import { setStatus } from '../../core/status/status'
import { manualBeforeLookup } from '../apply'
import { holdSearched, LOOKUP } from '../clock'
import { hasLink, sendToLink } from '../link'
import { cloudSearch } from '../recognise'

export function searchLyrics(query: string) {
  if (!hasLink()) return void cloudSearch(query)
  if (!sendToLink({ type: 'lookup_lyrics', query })) return setStatus('⚠ 未连上音频服务')
  setStatus(`🔍 正在搜索: ${query}`)
  holdSearched(LOOKUP, manualBeforeLookup())
}
