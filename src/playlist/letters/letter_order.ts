import { _zvFullOf, _zvInitials } from '../../core/pinyin/pinyin'
import { orderRevision } from '../../songs/tags'
import { songText } from '../find/song_text'
import { _plOrder, _plQuery, type Tab } from '../list_state'
import type { ViewRow } from '../views'

// Songs stand from A to Z by how their titles are read, unless the user has sorted the tab or searches.

/** "A" to "Z", and "#" for whatever begins otherwise. */
const LETTERS = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ#']
export const _plAzRank = (letter: string) => (LETTERS.indexOf(letter) + LETTERS.length) % LETTERS.length

/** Songs keep their places while files tell their names. */
const places = new WeakMap<ViewRow['it'], { revision: number; title: string; place: string }>()

/** The letter's rank as one sign, and behind it the title's pinyin: sorted as texts, the songs stand in order. */
function placeOf({ it }: ViewRow) {
  const had = places.get(it)
  if (had?.revision === orderRevision) return had.place
  const { lower: title } = songText(it)
  if (had?.title === title) {
    had.revision = orderRevision
    return had.place
  }
  const rank = _plAzRank(_zvInitials(title).charAt(0).toUpperCase())
  const place = String.fromCharCode(65 + rank) + _zvFullOf(title)
  places.set(it, { revision: orderRevision, title, place })
  return place
}
export const _plAzLetterOf = (row: ViewRow) => LETTERS[placeOf(row).charCodeAt(0) - 65] as string

export const _zvAzTabOk = (tab: Tab) => tab !== 'recent' && !_plQuery

function _plAzSortView(rows: readonly ViewRow[]): readonly ViewRow[] {
  const places = rows.map(placeOf)
  const order = places.map((_, i) => i)
  order.sort((a, b) => {
    const [x, y] = [places[a] as string, places[b] as string]
    return x < y ? -1 : x > y ? 1 : a - b
  })
  return order.map((i) => rows[i] as ViewRow)
}

/** The last order of each tab, and what it was made of: lists are drawn far more often than songs come or go. */
const last = new Map<Tab, { revision: number; rows: readonly ViewRow[]; sorted: readonly ViewRow[] }>()

const same = (a: readonly ViewRow[], b: readonly ViewRow[]) =>
  a === b || (a.length === b.length && a.every(({ it, idx }, i) => it === b[i]?.it && idx === b[i]?.idx))

export function _zvSortApply(rows: readonly ViewRow[], tab: Tab): readonly ViewRow[] {
  if (tab === 'recent' || _plOrder[tab]?.length) return rows
  const had = last.get(tab)
  if (had?.revision === orderRevision && same(had.rows, rows)) return had.sorted
  const sorted = _plAzSortView(rows)
  last.set(tab, { revision: orderRevision, rows, sorted })
  return sorted
}
