import { databaseLost } from '../core/db/db'
import { keep } from '../core/db/kept'
import { event } from '../core/events'
import { part } from '../core/markup'
import { onStoredElsewhere, storedJson } from '../core/store'
import { isRecord, plain } from '../core/text'

// What the pieces of the song list share: tabs, rows, search, selection and reordering all go by it.

export const TABS = ['all', 'recent', 'liked', 'online'] as const
export type Tab = (typeof TABS)[number]

export const listEl = () => part('#plList')

/** The list must show something else: another tab, what a search finds, what is selected. */
export const viewChanged = event('viewChanged')

/** The tab that the list shows. A tap on a tab button changes it. */
export let _plTab: Tab = 'all'
export function setTab(tab: Tab) {
  _plTab = tab
}

/** The search text as typed, and as it is looked for; '' for no search. */
export let _plQueryRaw = ''
export let _plQuery = ''
export const queryChanged = event('queryChanged')
export function setQuery(text: string) {
  _plQueryRaw = text.trim()
  _plQuery = plain(_plQueryRaw)
  queryChanged()
  viewChanged()
}
/** The words that a song must have to be found. */
export const _plQueryTokens = () => _plQuery.split(/\s+/).filter(Boolean)

/** Keys of the songs in the list, in the order shown. */
export let _plCurKeys: readonly string[] = []
export function setCurKeys(keys: readonly string[]) {
  _plCurKeys = keys
}

/** A row is in the user's hand: the list keeps still until it is dropped. */
export let _plDragging = false
export function setDragging(on: boolean) {
  _plDragging = on
}

/** Keys in the order that the user gave a tab. Songs that came later follow those. */
const order: Partial<Record<Tab, readonly string[]>> = {}
export const _plOrder: Readonly<typeof order> = order

const ORDER = 'zelvo_pl_order'
/** The tab shows its songs in this order from now on. */
export function setOrder(tab: Tab, keys: readonly string[]) {
  order[tab] = keys
  viewChanged()
}
export const storeOrder = () => keep(ORDER, order)

function readOrder() {
  const saved = storedJson<Record<string, unknown>>(ORDER, {}, isRecord)
  for (const tab of TABS) if (Array.isArray(saved[tab])) order[tab] = saved[tab].map(String)
}

export function startListState() {
  readOrder()
  databaseLost.on(storeOrder)
  onStoredElsewhere([ORDER], () => {
    readOrder()
    viewChanged()
  })
}

/** A tab's songs in the user's order, if there is one. */
export function _plSortByOrder<T>(items: readonly T[], tab: Tab, keyOf: (item: T) => string): readonly T[] {
  const order = _plOrder[tab]
  if (!order?.length) return items
  const places = new Map(order.map((key, i) => [key, i]))
  const place = (item: T) => places.get(keyOf(item)) ?? order.length
  return items
    .map((item) => [place(item), item] as const)
    .sort(([a], [b]) => a - b)
    .map(([, item]) => item)
}
