import { _isAndroid, hasRemote } from '../core/platform/platform'
import { setStatus } from '../core/status/status'
import { stepBackByKey } from './back'

// The back key of televisions, cars and Android browsers goes one step back in the page's history, and would leave the
// player in the middle of a song. So the history holds one more entry, the guard:
//
//   first key or touch ──▶ guard ──back──▶ something was open: one layer closes, a new guard
//                            ▲             nothing was open: "once more" ──back within 3 s──▶ leaves the player
//                            └──────────────────────── after 3 s ──────────┘

const AGAIN_MS = 3000
/** Keys of televisions that send them to the page and leave the history alone: names, and numbers of two makes. */
const BACK_KEYS = ['GoBack', 'BrowserBack']
const BACK_CODES = [461, 10009]

const guarded = () => history.state?.zvGuard === true
function guard() {
  if (!guarded()) history.pushState({ zvGuard: true }, '')
}

export function startBackKey() {
  if (!hasRemote && !_isAndroid) return
  let again = 0
  // Browsers pass over entries that were made before the user did anything.
  for (const type of ['keydown', 'click'])
    document.addEventListener(type, () => again || guard(), { capture: true, passive: true })
  addEventListener('popstate', () => {
    if (guarded()) return
    if (stepBackByKey()) return guard()
    setStatus('再按一次返回键退出')
    clearTimeout(again)
    again = window.setTimeout(() => {
      again = 0
      guard()
    }, AGAIN_MS)
  })
  addEventListener('keydown', (e) => {
    if (!BACK_KEYS.includes(e.key) && !BACK_CODES.includes(e.keyCode)) return
    if (e.repeat || stepBackByKey()) e.preventDefault()
  })
}
