import { whenAtRest } from '../core/page_life'
import { _plSrcKeys, renewSrcKeys } from '../playback/transport'
import { listChanged } from '../songs/events'
import { _plKey } from '../songs/key'
import { currentKey } from '../songs/list'
import { namesRead, orderRevision, settleNames, tagsRevision } from '../songs/tags'
import { askFirst } from '../storage/song_names'
import { _plQuery, listEl, TABS, type Tab } from './list_state'
import { panelOpen, panelToggled } from './panel/panel'
import { listDrawn, listRows } from './render'
import { _plShownView } from './views'

// Files tell what their songs are called while the list is open. New names appear where the songs stand; the songs go to
// their new places when the list is opened next, or when nobody has touched it for a while.

const LOOKED_MS = 250
const STILL_MS = 4000

const keysOf = (tab: Tab) => _plShownView(tab).map(({ it }) => _plKey(it))

function follow() {
  const plays = _plSrcKeys?.join('\n')
  const from = plays && TABS.find((tab) => tab !== 'online' && keysOf(tab).join('\n') === plays)
  settleNames()
  if (from) renewSrcKeys(keysOf(from)) // what is seen is what plays
  listChanged()
}

export function startNewNames() {
  const settle = whenAtRest(follow, STILL_MS)
  const touched = () => {
    if (orderRevision !== tagsRevision) settle()
  }
  let timer = 0
  /** Rows in the page have other names now. */
  let owed = false
  const look = () => {
    clearTimeout(timer)
    timer = window.setTimeout(() => {
      if (owed) listChanged()
      owed = false
      const rows = panelOpen() ? listRows.inSight() : []
      askFirst(rows.flatMap((row) => (row.cloud ? [] : [row.it])))
    }, LOOKED_MS)
  }

  namesRead.on((keys) => {
    touched()
    const shown = [currentKey(), ...listRows.inPage().map(({ row }) => _plKey(row.it))]
    // A search may find them by what they are called now.
    if (!_plQuery && !shown.some((key) => keys.has(key))) return
    owed = true
    look()
  })
  for (const type of ['pointerdown', 'pointermove', 'keydown', 'scroll'])
    listEl().addEventListener(type, touched, { passive: true })
  listEl().addEventListener(
    'scroll',
    () => {
      askFirst(null)
      look()
    },
    { passive: true },
  )
  listDrawn.on(look)
  panelToggled.on((open) => {
    if (open) settle.now()
    look()
  })
}
