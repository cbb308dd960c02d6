import { event } from '../core/events'
import { _plCurKeys, viewChanged } from './list_state'

/** Taps select songs instead of playing them. */
export let _plSelMode = false
const selected = new Set<string>()
export const _plSelected: ReadonlySet<string> = selected
/** The mode, the selection, or the songs that it can reach are different. */
export const selectionChanged = event('selectionChanged')
/** Leaving the mode forgets the selection. */
export function setSelMode(on: boolean) {
  _plSelMode = on
  if (!on) selected.clear()
  selectionChanged()
}

/** Begins to select, with this song alone: what an earlier question had selected is not meant. */
export function _plEnterSelMode(key: string) {
  selected.clear()
  selected.add(key)
  _plSelMode = true
  viewChanged()
  selectionChanged()
}

/** Forgets the selected songs that the list no longer shows: nobody would see what happens to them. */
export function _plPruneSelToView() {
  const shown = new Set(_plCurKeys)
  const gone = [...selected].filter((key) => !shown.has(key))
  for (const key of gone) selected.delete(key)
  if (gone.length) selectionChanged()
}

/** Selects nothing; the mode stays. */
export function clearSelection() {
  selected.clear()
  selectionChanged()
}

/** Selects a row, or no longer. */
export function _plToggleRowSel(el: HTMLElement) {
  const key = el.dataset.key ?? ''
  const on = !selected.delete(key)
  if (on) selected.add(key)
  el.classList.toggle('picked', on)
  selectionChanged()
}

/** Selects all rows of the list, or none when all are selected. */
export function _plSelAllToggle() {
  if (!_plCurKeys.length) return
  const all = _plCurKeys.every((key) => _plSelected.has(key))
  for (const key of _plCurKeys) {
    if (all) selected.delete(key)
    else selected.add(key)
  }
  viewChanged()
  selectionChanged()
}

export function _plExitSelMode() {
  setSelMode(false)
  viewChanged()
}
