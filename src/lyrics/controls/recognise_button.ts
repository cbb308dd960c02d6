/*
 * Starts a recognition on a click and paints its progress, or the countdown to the next automatic
 * one. A click only starts the work; the progress is read from the shared busy state in each
 * frame, so both ways of recognising are shown alike. What was painted last is remembered between
 * frames.
 */
import { features } from '../../audio/features'
import { setText } from '../../core/controls'
import { event } from '../../core/events'
import { part } from '../../core/markup'
import { setStatus } from '../../core/status/status'
import { isOwnMachine } from '../../online/same_machine'
import { currentItem } from '../../songs/list'
import { endAutoPause } from '../auto_recognise'
import { autoLock, hasLink, link, sendToLink, ws } from '../link'
import { cloudRecognize } from '../recognise'
import { recogUI } from './recog_state'

const RECOG_EXPECT_SEC = 6

export function _onRecogClick() {
  if (recogUI.mode === 'busy') return
  // The linked service is asked only when there is a link and no song of the player is current.
  if (!hasLink() || (features.source === 'player' && currentItem())) return void recognise()
  if (ws?.readyState !== WebSocket.OPEN) return setStatus('⚠ 未连上音频服务，等几秒再试')
  if (!link.acrConfigured && !link.auddConfigured)
    return setStatus('⚠ 需配置 ACRCloud / AudD API 后重启服务，或用下方搜索框')
  sendToLink({ type: 'recognize' })
  setStatus('🔎 正在识别……（约 6 秒）')
}

async function recognise() {
  if ((await cloudRecognize(false)) === 'choice') endAutoPause()
}

/** How far a recognition is: seconds left and percent. Null when none runs. */
export const recogProgress = event<{ seconds: number; share: number } | null>('recogProgress')
let painted = ''

/** Tells how far a recognition is, and shows how soon the next one comes by itself. Called in every drawn frame. */
export function updateRecogUI() {
  const busy = recogUI.mode === 'busy'
  const left = autoLock.enabled && autoLock.nextAt ? (autoLock.nextAt - performance.now()) / 1000 : 0
  // A grace of 0 counts as 20 seconds.
  const soon = left > 0 && left <= (autoLock.grace || 20)
  const waiting = !busy && soon && (features.source !== 'player' || (isOwnMachine() && !currentItem()))
  if (!busy && !waiting) {
    // A non-empty text means something is still on screen, so it is cleared once and not in every
    // idle frame.
    if (painted) paint(null, 0)
    painted = ''
    return
  }
  const elapsed = (performance.now() - recogUI.busyAt) / 1000
  // After 1.5 of the 6 expected seconds this gives 25 percent; a longer recognition stays at 100.
  const share = busy ? Math.min(100, Math.round((elapsed / RECOG_EXPECT_SEC) * 1000) / 10) : 0
  const seconds = Math.ceil(busy ? RECOG_EXPECT_SEC - elapsed : left)
  const state = `${busy} ${seconds} ${share}`
  // Frames in which no shown number changed leave the page alone.
  if (state === painted) return
  painted = state
  if (busy) paint({ seconds, share }, 0)
  else paint(null, seconds)
}

function paint(progress: { seconds: number; share: number } | null, soon: number) {
  recogProgress(progress)
  part('#autoLockChip').classList.toggle('show', soon > 0)
  if (soon > 0) setText(part('#autoLockChipText'), `自动识别 ${soon}s`)
}
