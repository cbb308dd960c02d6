import { _plCurKeys, _plSelected, selectionChanged, setSelMode } from './list_state'
import { _plRender } from './render'

/** Selects a row, or no longer. */
export function _plToggleRowSel(el: HTMLElement) {
  const key = el.dataset.key ?? ''
  const on = !_plSelected.delete(key)
  if (on) _plSelected.add(key)
  el.classList.toggle('picked', on)
  selectionChanged()
}

/** Selects all rows of the list, or none when all are selected. */
export function _plSelAllToggle() {
  if (!_plCurKeys.length) return
  const all = _plCurKeys.every((key) => _plSelected.has(key))
  for (const key of _plCurKeys) {
    if (all) _plSelected.delete(key)
    else _plSelected.add(key)
  }
  _plRender()
  selectionChanged()
}

export function _plExitSelMode() {
  setSelMode(false)
  _plRender()
}
