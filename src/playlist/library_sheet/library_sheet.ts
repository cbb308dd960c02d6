import { event } from '../../core/events'
import { addLayer } from '../../core/layers'
import { part } from '../../core/markup'
import { hidePanel, showPanel } from '../../core/panel'
import { _plAddBtnClick } from '../import/import'
import { panelToggled } from '../panel/panel'

// The card with everything that brings songs here: this device, other libraries, uploads. It has its own place under
// the body: inside the panel, which moves, a layer over the whole window would go by the panel's edges.
//
// The tiles unfold what belongs to them in `plOnlineBar`. Whoever fills that listens to `sheetChanged`, and takes
// `hidden` from the tiles that it answers.

/** The card is open. */
export let _plNetOpen = false
/** What is unfolded below the tiles: nothing, the field for a library's code, or the user's libraries. */
export let _plSheetMode: '' | 'code' | 'libs' = ''
/** The list of the user's libraries is open, in either mode. */
export let _plLibOpen = false

export const sheetChanged = event('sheetChanged')

/** As long as the card fades. */
const FADE_MS = 140
const GONE_MS = 120
const FOCUS_MS = 160

function set(open: boolean, mode: typeof _plSheetMode = '', libs = false) {
  _plNetOpen = open
  _plSheetMode = mode
  _plLibOpen = open && libs
  paint()
  if (open) showPanel(part('#plSheet'), part('#plTileAdd'), { modal: true })
  else hidePanel(part('#plSheet'), FADE_MS)
  sheetChanged()
}

function paint() {
  const sheet = part('#plSheet')
  const menu = part('#plNetMenu')
  sheet.classList.toggle('open', _plNetOpen)
  sheet.ariaHidden = String(!_plNetOpen)
  menu.classList.toggle('on', _plNetOpen)
  menu.ariaExpanded = String(_plNetOpen)
  part('#plOnlineBar').classList.toggle('show', _plNetOpen && (!!_plSheetMode || _plLibOpen))
  part('#plTileCode').classList.toggle('on', _plSheetMode === 'code')
  part('#plTileLibs').classList.toggle('on', _plSheetMode === 'libs')
}

function _plSheetClose() {
  if (_plNetOpen) set(false)
}

/** Opens the card at the field for a library's code. */
export function _plSheetShowCode(focusMs = FOCUS_MS) {
  set(true, 'code')
  setTimeout(() => document.getElementById('onlineApiInput')?.focus(), focusMs)
}

/** Opens the card at the user's libraries; folds them when they are open. */
export function _plSheetShowLibs() {
  const again = _plSheetMode === 'libs' && _plLibOpen
  set(true, again ? '' : 'libs', !again)
}

/** The list of libraries beside the field for a code. */
export function _plLibToggle(open = !_plLibOpen) {
  _plLibOpen = _plNetOpen && open
  paint()
  sheetChanged()
}

export function startLibrarySheet() {
  addLayer('plSheet', {
    back: _plSheetClose,
    escape: _plSheetClose,
    escapesFields: true,
    page: true,
  })
  panelToggled.on((open) => open || _plSheetClose())

  part('#plNetMenu').onclick = () => set(!_plNetOpen)
  part('#plSheetMask').onclick = _plSheetClose
  part('#plSheetClose').onclick = _plSheetClose
  part('#plTileCode').onclick = () => _plSheetShowCode()
  part('#plTileLibs').onclick = _plSheetShowLibs
  part('#plAdd').onclick = _plAddBtnClick
  // What they open comes up when the card is gone.
  for (const [tile, button] of [
    ['plTileAdd', 'plAdd'],
    ['plTileUp', 'plUp'],
  ])
    part(`#${tile}`).onclick = () => {
      _plSheetClose()
      setTimeout(() => document.getElementById(button as string)?.click(), GONE_MS)
    }
}
