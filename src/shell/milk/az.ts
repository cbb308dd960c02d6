import { part } from '../../core/markup'
import { pointIn } from '../../core/page'
import { clamp } from '../../core/text'

// The letters at the list's edge: a finger that slides over them scrolls the list.

const BUBBLE_MS = 620

let azGroups: HTMLElement[] = []
/** The entry of the group at the list's top, -1 for none. */
let azIdx = -1
/** The entry that the present press has reached; null while nothing is pressed. */
let azLast: number | null = null
let bubbleTimer = 0

const list = () => part('#mpList')
const az = () => part('#mpAz')
const entries = () => az().children

/** Shows a letter for each group of the list; none hide the index. */
export function setAz(groups: HTMLElement[]) {
  azGroups = groups
  azIdx = -1
  az().replaceChildren(
    ...groups.map((group) => {
      const entry = document.createElement('span')
      entry.className = 'mp-az-l'
      entry.textContent = group.dataset.k ?? ''
      return entry
    }),
  )
  az().classList.toggle('on', groups.length > 0)
  list().classList.toggle('has-az', groups.length > 0)
  if (!groups.length) return
  positionAz()
  syncAzByScroll()
}

/** The letters shrink until all of them fit. */
function fitAz() {
  const room = Math.max(120, (list().clientHeight || 338) - 18)
  const height = clamp(Math.floor(room / azGroups.length), 10, 15)
  az().style.setProperty('--az-lh', `${height}px`)
  az().style.setProperty('--az-fs', `${clamp(height - 3.5, 9, 11)}px`)
}

export function positionAz() {
  if (!azGroups.length) return
  fitAz()
  const middle = `${Math.round(list().offsetTop + list().clientHeight / 2)}px`
  az().style.top = middle
  part('#mpAzBub').style.top = middle
}

function gotoIdx(i: number) {
  const group = azGroups[i]
  if (!group) return
  list().scrollTo({ top: group.offsetTop })
  markAz(i)
}

function syncAzByScroll() {
  if (azLast !== null || !azGroups.length) return
  const top = list().scrollTop + 4
  markAz(Math.max(0, azGroups.filter((group) => group.offsetTop <= top).length - 1))
}

function markAz(i: number) {
  if (i === azIdx) return
  entries()[azIdx]?.classList.remove('cur')
  entries()[i]?.classList.add('cur')
  azIdx = i
}

function bubble(i: number) {
  const el = part('#mpAzBub')
  el.textContent = azGroups[i]?.dataset.k ?? ''
  el.classList.add('on')
  clearTimeout(bubbleTimer)
  bubbleTimer = window.setTimeout(() => el.classList.remove('on'), BUBBLE_MS)
}

function entryAt(e: PointerEvent) {
  const { y, height } = pointIn(az(), e)
  return clamp(Math.floor((y / height) * azGroups.length), 0, azGroups.length - 1)
}

const hover = (i: number) => {
  for (const [at, entry] of [...entries()].entries()) entry.classList.toggle('hot', at === i)
}

function reach(i: number) {
  if (i === azLast) return
  azLast = i
  gotoIdx(i)
  bubble(i)
}

export function startAz() {
  const el = az()
  list().addEventListener('scroll', syncAzByScroll, { passive: true })
  el.onpointerdown = (e) => {
    e.preventDefault()
    el.setPointerCapture(e.pointerId)
    hover(-1)
    reach(entryAt(e))
  }
  el.onpointermove = (e) => (azLast === null ? hover(entryAt(e)) : reach(entryAt(e)))
  el.onpointerleave = () => azLast === null && hover(-1)
  el.onpointerup = el.onpointercancel = () => {
    if (azLast === null) return
    bubble(azLast)
    azLast = null
  }
}
