import { sourceChanged } from '../../audio/features'
import { showRows } from '../../core/controls'
import { _imeBind, _imeBusyNow } from '../../core/ime'
import { setStatus } from '../../core/status/status'
import { songChanging } from '../../songs/events'
import { manualBeforeLookup } from '../apply'
import { holdSearched, LOOKUP } from '../clock'
import { hasLink, sendToLink } from '../link'
import { lyrics, lyricsChanged } from '../lyric_state'
import { cloudSearch } from '../recognise'

const HINT = '搜歌名/歌词'
const field = () => document.getElementById('subsSearch') as HTMLInputElement | null

/** What an empty search looks for. */
let _recogHint = ''
export function _setSearchHint(title = '') {
  _recogHint = title
  const input = field()
  if (input) input.placeholder = title || HINT
}

function doSearch() {
  const query = field()?.value.trim() || _recogHint
  if (query) searchLyrics(query)
  else setStatus('⚠ 请先输入歌名、歌手，或一句歌词')
}

export function searchLyrics(query: string) {
  if (!hasLink()) return void cloudSearch(query)
  if (!sendToLink({ type: 'lookup_lyrics', query })) return setStatus('⚠ 未连上音频服务')
  setStatus(`🔍 正在搜索: ${query}`)
  holdSearched(LOOKUP, manualBeforeLookup())
}

export function startSearch() {
  const input = field()
  const empty = () => {
    if (input) input.value = ''
  }
  _imeBind(input)
  input?.addEventListener('keydown', (e) => {
    if (e.key !== 'Enter' || _imeBusyNow(input, e)) return
    e.preventDefault()
    doSearch()
  })
  const button = document.getElementById('searchBtn')
  if (button) button.onclick = doSearch
  songChanging.on(empty)
  sourceChanged.on((source) => source === 'mic' && empty())
  // What was typed belongs to the lyric that was looked for: it goes with it.
  let had = ''
  lyricsChanged.on(() => {
    _setSearchHint(lyrics.title)
    if (had && !lyrics.title) empty()
    had = lyrics.title
  })
  showRows('searchRow')
}
