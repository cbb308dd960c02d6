import { keep } from '../core/db/kept'
import { own } from '../core/server/whose'
import { storedJson } from '../core/store'
import { isRecord } from '../core/text'

export const DUE = 'zv_state_due'

/** What an account has changed here and not sent; it outlives the page, also one whose browser is killed. */
interface Due {
  /** Another one after each change, in whichever tab: what comes while the document is on its way is still to be sent. */
  mark: number
  /** Songs played since, newest first: they stay before those of other devices. */
  recent: string[]
  /** Libraries that were given a name here. */
  named: string[]
  /** Songs that were taken out of the list. */
  removed: string[]
}

export const due = () => storedJson<Due | null>(own(DUE), null, isRecord)

export function noteDue(change: (due: Due) => void = () => {}) {
  const now = { recent: [], named: [], removed: [], ...due(), mark: Math.random() }
  change(now)
  keep(own(DUE), now)
}
export const sent = () => keep(own(DUE), null)
