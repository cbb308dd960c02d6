import { hasRemote } from '../core/platform/platform'
import { rowFor } from '../core/row_keys'
import { _plCurKeys, listEl } from './list_state'
import { listDrawn, listRows } from './render'
import { tapRow } from './row_tap'

// The list by keyboard: one Tab leads to the row that was used last, the arrows, Home and End to the others. Space
// stays with the page: it pauses.

/** The row that had the focus last. */
let _plKbKey = ''

/** One row is a stop of the Tab key: the one last used, else the playing one, else the first in the page. */
function _plRovingSync() {
  const all = [...listEl().querySelectorAll<HTMLElement>('.pl-item')]
  const stop = all.find((el) => el.dataset.key === _plKbKey) ?? all.find((el) => el.ariaCurrent) ?? all[0]
  for (const el of all) {
    const tabIndex = el === stop ? 0 : -1
    if (el.tabIndex !== tabIndex) el.tabIndex = tabIndex
  }
}

const DOWNLOAD = '.pl-size[role=button]'

/** Remote controls reach a song's download with the key to the right of its row. */
function onDownloadKey(e: KeyboardEvent, el: HTMLElement) {
  const row = el.closest<HTMLElement>('.pl-item')
  const download = row?.querySelector<HTMLElement>(DOWNLOAD)
  if (!row || !download) return false
  if (el === row) {
    if (e.key !== 'ArrowRight') return false
    download.tabIndex = -1
    download.focus({ preventScroll: true })
    return true
  }
  // Its look changes while it loads: the row keeps the focus.
  row.focus({ preventScroll: true })
  if (e.key === 'Enter') download.click()
  return e.key === 'Enter' || e.key === 'ArrowLeft'
}

function onKey(e: KeyboardEvent) {
  const list = listEl()
  let el = e.target as HTMLElement
  if (e.defaultPrevented || e.ctrlKey || e.metaKey || e.altKey) return
  if (hasRemote && /^Arrow|^Enter$/.test(e.key)) {
    if (onDownloadKey(e, el)) {
      e.preventDefault()
      return e.stopPropagation()
    }
    el = el.closest<HTMLElement>('.pl-item') ?? el
  }
  if (!(el === list || el.matches('.pl-item'))) return
  // A row that was scrolled out of the page has left the focus to the list.
  const at = listRows.rowOf(el)?.index ?? _plCurKeys.indexOf(_plKbKey)
  const to = e.key === 'Enter' ? at : rowFor(e, at, _plCurKeys.length)
  if (to === undefined || to < 0 || !_plCurKeys.length) return
  e.preventDefault()
  e.stopPropagation()
  const row = listRows.reveal(to)
  if (e.key === 'Enter') row?.click()
  else row?.focus({ preventScroll: true })
}

export function startListKeys() {
  const list = listEl()
  list.addEventListener('keydown', onKey)
  list.addEventListener('focusin', (e) => {
    const { key } = (e.target as HTMLElement).dataset
    if (!key) return
    _plKbKey = key
    _plRovingSync()
  })
  list.addEventListener('click', (e) => {
    const el = (e.target as Element).closest<HTMLElement>('.pl-item')
    const hit = el && listRows.rowOf(el)
    if (hit) tapRow(el, hit.row)
  })
  listDrawn.on(_plRovingSync)
}
