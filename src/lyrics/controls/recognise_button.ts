import { features } from '../../audio/features'
import { setText, showRows } from '../../core/controls'
import { setStatus } from '../../core/status/status'
import { isOwnMachine } from '../../online/same_machine'
import { currentItem } from '../../songs/list'
import { autoLock, hasLink, link, sendToLink, ws } from '../link'
import { cloudRecognize } from '../recognise'
import { recogUI } from './recog_state'

const RECOG_EXPECT_SEC = 6

export function _onRecogClick() {
  if (recogUI.mode === 'busy') return
  if (!hasLink() || (features.source === 'player' && currentItem())) return void cloudRecognize(false)
  if (ws?.readyState !== WebSocket.OPEN) return setStatus('⚠ 未连上音频服务，等几秒再试')
  if (!link.acrConfigured && !link.auddConfigured)
    return setStatus('⚠ 需配置 ACRCloud / AudD API 后重启服务，或用下方搜索框')
  sendToLink({ type: 'recognize' })
  setStatus('🔎 正在识别……（约 6 秒）')
}

let button: HTMLElement | null = null
let label: HTMLElement | null = null
let fill: HTMLElement | null = null
let chip: HTMLElement | null = null
let painted = ''

/** Shows how far a recognition is, or how soon the next one comes by itself. Called in every drawn frame. */
export function updateRecogUI() {
  const busy = recogUI.mode === 'busy'
  const left = autoLock.enabled && autoLock.nextAt ? (autoLock.nextAt - performance.now()) / 1000 : 0
  const soon = left > 0 && left <= (autoLock.grace || 20)
  const waiting = !busy && soon && (features.source !== 'player' || isOwnMachine())
  if (!busy && !waiting) {
    if (painted) paint('', ' 识别歌曲', 0, '')
    painted = ''
    return
  }
  const elapsed = (performance.now() - recogUI.busyAt) / 1000
  const share = busy ? Math.min(100, Math.round((elapsed / RECOG_EXPECT_SEC) * 1000) / 10) : 0
  const seconds = Math.ceil(busy ? RECOG_EXPECT_SEC - elapsed : left)
  const state = `${busy} ${seconds} ${share}`
  if (state === painted) return
  painted = state
  if (busy) paint('busy', seconds > 0 ? ` 识别中 ${seconds}s` : ' 识别中…', share, '')
  else paint('', ' 识别歌曲', 0, `自动识别 ${seconds}s`)
}

function paint(name: string, text: string, share: number, soon: string) {
  button?.classList.toggle('busy', !!name)
  // The note before it is an element of its own.
  if (label?.lastChild) label.lastChild.textContent = text
  if (fill) fill.style.width = `${share}%`
  chip?.classList.toggle('show', !!soon)
  if (soon) setText(document.getElementById('autoLockChipText'), soon)
}

export function startRecogniseButton() {
  button = document.getElementById('recogBtn')
  label = button?.querySelector('.recog-label') ?? null
  fill = button?.querySelector('.recog-fill') ?? null
  chip = document.getElementById('autoLockChip')
  if (button) button.onclick = _onRecogClick
  showRows('recogBtn')
}
