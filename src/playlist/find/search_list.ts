import { copyOf, part } from '../../core/markup'
import { _isRot90 } from '../../core/page'
import { _TOUCH_DEV, hasRemote } from '../../core/platform/platform'
import { rowFor } from '../../core/row_keys'
import { onStoredElsewhere, storedJson, storeJson } from '../../core/store'
import { plain } from '../../core/text'
import { _plOnlineList } from '../../online/cloud_rows'
import { _plTab } from '../list_state'
import { _plView } from '../views'
import { _sugBuild, type Suggestion } from './suggestions'

// The list below the search field: what the typed letters could mean, or, in an empty field, the last searches.

const KEY = 'zv_search_hist'
const MOST = 8
const GAP = 6
const LEAST = 96
/** A click on the list comes after the field has lost the focus. */
const BLUR_MS = 180

let history: readonly string[] = []
/** What is offered, and which of it the arrows have reached. */
let offered: readonly Suggestion[] = []
let at = -1
/** Searches for a text that was chosen here. */
let choose: (text: string) => void

const field = () => part<HTMLInputElement>('#plSearchInput')
const list = () => part('#plSearchHist')
const make = (look: string, text?: string) => {
  const el = copyOf('plFindMarkup', look)
  if (text !== undefined) el.textContent = text
  return el
}

export function hideList() {
  at = -1
  offered = []
  list().hidden = true
  field().ariaExpanded = 'false'
  field().removeAttribute('aria-activedescendant')
}

/** Suggestions for what the field holds, or the last searches. */
export function showList() {
  const text = field().value
  if (!text.trim()) return histShow()
  at = -1
  offered = _sugBuild(text, _plTab === 'online' ? _plOnlineList : _plView().map(({ it }) => it))
  if (!offered.length) return hideList()
  open(
    '搜索建议',
    _TOUCH_DEV ? '点一条直接搜索' : `↑↓ 选择 · ${hasRemote ? 'OK' : 'Enter'} 搜索`,
    offered.map(suggestion),
  )
  list().setAttribute('role', 'listbox')
}

function open(name: string, side: string | Node, rows: readonly HTMLElement[]) {
  const el = list()
  const head = make('.psh-head')
  part('span', head).textContent = name
  head.append(side)
  el.replaceChildren(head, ...rows)
  el.removeAttribute('role')
  el.ariaLabel = name
  el.scrollTop = 0
  // Below the tabs, however high the device makes them.
  const tabs = part('.pl-top')
  const bar = part('#plSearchBar')
  const top = tabs.offsetTop + tabs.offsetHeight - bar.offsetTop + GAP
  el.style.top = `${top}px`
  const room = part('#playerPanel').offsetHeight - bar.offsetTop - top - GAP
  // A phone's keyboard covers the lower end.
  const { offsetTop = 0, height = innerHeight } = visualViewport ?? {}
  const free = _isRot90() ? room : offsetTop + height - bar.getBoundingClientRect().top - top - GAP
  el.style.setProperty('--room', `${Math.max(LEAST, Math.min(room, free))}px`)
  el.hidden = false
  field().ariaExpanded = 'true'
  field().removeAttribute('aria-activedescendant')
}

function suggestion({ name, art, kind }: Suggestion, i: number) {
  const row = make('.psh-sug')
  row.id = `psh-${i}`
  _sugHi(part('.psh-name', row), name, field().value.trim())
  if (kind === 'artist') row.append(make('.psh-tag'))
  else if (art) row.append(make('.psh-sub', art))
  row.onclick = () => pickSug(i)
  return row
}

/** Writes a name, with what was typed in bold. */
function _sugHi(el: HTMLElement, name: string, text: string) {
  const lower = plain(name)
  // Some letters change their length with their case: the places would not fit any more.
  const from = lower.length === name.length ? lower.indexOf(plain(text)) : -1
  if (from < 0) return el.append(name)
  const to = from + text.length
  el.append(name.slice(0, from), make('.psh-hl', name.slice(from, to)), name.slice(to))
}

function pickSug(i: number) {
  const one = offered[i]
  if (!one) return
  histAdd(one.name)
  choose(one.name)
}

/** The arrows go through the suggestions, Enter takes one. Tells whether the key was for them. */
export function onListKey(e: KeyboardEvent) {
  // Down passes by the last searches: a remote control turns aside to them.
  if (hasRemote && e.key === 'ArrowRight' && !offered.length && !list().hidden) {
    part('.psh-q', list()).focus()
    return true
  }
  if (!offered.length) return false
  if (e.key === 'Enter') {
    if (at < 0) return false
    pickSug(at)
    return true
  }
  const to = /^Arrow(Up|Down)$/.test(e.key) ? rowFor(e, at, offered.length, { ring: !hasRemote }) : undefined
  if (to === undefined) return false
  const rows = list().querySelectorAll<HTMLElement>('.psh-sug')
  rows[at]?.classList.remove('active')
  rows[at]?.removeAttribute('aria-selected')
  at = to
  const row = rows[at] as HTMLElement
  row.classList.add('active')
  row.ariaSelected = 'true'
  row.scrollIntoView({ block: 'nearest' })
  field().setAttribute('aria-activedescendant', row.id)
  return true
}

function save(texts: readonly string[]) {
  history = texts.slice(0, MOST)
  storeJson(KEY, history)
}
export function histAdd(text: string) {
  const one = text.trim()
  if (one) save([one, ...history.filter((other) => other !== one)])
}

export function histShow() {
  if (field().value.trim() || !history.length) return hideList()
  at = -1
  offered = []
  const clear = make('.psh-clear')
  clear.onclick = () => {
    save([])
    histShow()
  }
  open(hasRemote ? '最近搜索 · 按 → 选择' : '最近搜索', clear, history.map(oldSearch))
}

function oldSearch(text: string) {
  const row = make('.psh-old')
  const del = part('.psh-del', row)
  part('.psh-q', row).textContent = text
  del.ariaLabel = `删除 ${text}`
  row.onclick = (e) => {
    if (e.target === del) {
      save(history.filter((other) => other !== text))
      return histShow()
    }
    histAdd(text)
    choose(text)
  }
  return row
}

declare global {
  interface Window {
    /** For automation. */
    __zvSearchHist: {
      readonly list: string[]
      add(text: string): void
      clear(): void
      show(): void
      hide(): void
    }
    __zvSearchSug: { readonly list: string[]; show(): void; pick(i: number): void; hide(): void }
  }
}

export function startSearchList(search: typeof choose) {
  choose = search
  const read = () => {
    const texts = storedJson<unknown[]>(KEY, [], Array.isArray)
    history = texts.filter((text): text is string => typeof text === 'string' && !!text.trim()).slice(0, MOST)
  }
  read()
  onStoredElsewhere([KEY], read)

  // The field keeps the focus while something here is pressed.
  list().addEventListener('mousedown', (e) => e.preventDefault())
  part('#plSearchBar').addEventListener('focusout', () =>
    setTimeout(() => {
      const now = document.activeElement
      if (now !== field() && !list().contains(now)) hideList()
    }, BLUR_MS),
  )
  document.addEventListener(
    'pointerdown',
    (e) => {
      const target = e.target as Node
      if (!list().hidden && !list().contains(target) && target !== field()) hideList()
    },
    true,
  )

  window.__zvSearchHist = {
    get list() {
      return [...history]
    },
    add: histAdd,
    clear() {
      save([])
      histShow()
    },
    show: histShow,
    hide: hideList,
  }
  window.__zvSearchSug = {
    get list() {
      return offered.map(({ kind, name }) => `${kind}:${name}`)
    },
    show: showList,
    pick: pickSug,
    hide: hideList,
  }
}
