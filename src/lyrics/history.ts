import { keep } from '../core/db/kept'
import { onStoredElsewhere, storedJson } from '../core/store'

// The songs that were recognised last, newest first: their lyrics are found again by a tap.

const HIST_KEY = 'zv_lyric_history_v1'
const MOST = 20

interface RecogHistoryItem {
  title: string
  artist: string
  /** Both, as older versions look for them. */
  query: string
}
let items: readonly RecogHistoryItem[] = []
const keyOf = (title: unknown) =>
  String(title ?? '')
    .trim()
    .toLowerCase()

/** No two of them have the same title. */
export function _history() {
  const titles = new Map(items.map(({ title }) => [keyOf(title), String(title ?? '')] as const).reverse())
  titles.delete('')
  return [...titles.values()].reverse().slice(0, MOST)
}

export function recordHistory(title = '', artist = '') {
  if (!title) return
  const others = items.filter((item) => keyOf(item?.title) !== keyOf(title))
  items = [{ title, artist, query: [title, artist].filter(Boolean).join(' ') }, ...others].slice(0, MOST)
  keep(HIST_KEY, items)
}

export function startHistory() {
  const read = () => {
    items = storedJson<RecogHistoryItem[]>(HIST_KEY, [], Array.isArray).filter((item) => !!item?.title)
  }
  read()
  onStoredElsewhere([HIST_KEY], read)
}
