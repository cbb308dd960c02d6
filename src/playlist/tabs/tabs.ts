import { hasRemote } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { _plOnlineFetch } from '../../online/online_list'
import { _plTab, listEl, setTab, TABS, type Tab, viewChanged } from '../list_state'
import { _plSelMode, setSelMode } from '../selection'

const DOUBLE_TAP_MS = 360
const NAMES: Record<Tab, string> = {
  all: '所有歌曲',
  recent: '最近播放',
  liked: '我喜欢的',
  online: '云端曲库',
}

const buttons = () => [...document.querySelectorAll<HTMLElement>('.pl-tab')]

/** The tab beside the open one; they stand in a ring. */
export const neighbourTab = (dir: number): Tab =>
  TABS[(TABS.indexOf(_plTab) + dir + TABS.length) % TABS.length] as Tab

export function showTab(tab: Tab) {
  if (_plSelMode) setSelMode(false) // a selection belongs to the page on which it was made
  setTab(tab)
  for (const button of buttons()) {
    const on = button.dataset.tab === tab
    button.classList.toggle('active', on)
    button.setAttribute('aria-selected', String(on))
    button.tabIndex = on ? 0 : -1
  }
  viewChanged()
  if (tab === 'online') void _plOnlineFetch()
}

/** The tab that was tapped last, and when: a second tap soon after leads back to the top. */
let tapped = { tab: '', at: 0 }

function _plTabClick(tab: Tab) {
  const now = performance.now()
  if (tab === _plTab && tab === tapped.tab && now - tapped.at < DOUBLE_TAP_MS) {
    tapped = { tab: '', at: 0 }
    listEl().scrollTo({ top: 0, behavior: 'smooth' })
    return
  }
  tapped = { tab, at: now }
  showTab(tab)
}

export function _plTabCycle(dir: number) {
  showTab(neighbourTab(dir))
  setStatus(`↔ ${NAMES[_plTab]}`)
}

export function startTabs() {
  for (const button of buttons()) {
    button.onclick = () => _plTabClick(button.dataset.tab as Tab)
    button.onkeydown = (e) => {
      const dir = { ArrowLeft: -1, ArrowRight: 1 }[e.key]
      if (!dir || e.ctrlKey || e.metaKey || e.altKey) return
      // A remote control goes on to what stands beside the tabs.
      if (hasRemote && button === buttons().at(dir > 0 ? -1 : 0)) return
      e.preventDefault()
      e.stopPropagation()
      showTab(neighbourTab(dir))
      buttons()
        .find(({ dataset }) => dataset.tab === _plTab)
        ?.focus()
    }
  }
}
