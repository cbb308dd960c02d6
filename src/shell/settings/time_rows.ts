import { part } from '../../core/markup'
import { _mkPicker } from '../../core/picker/picker'
import { _CAR_MODE } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import {
  armSleep,
  type SleepStep,
  sleepChanged,
  sleepFading,
  sleepLeft,
  sleepStep,
  sleepText,
} from '../../playback/by_itself/sleep'
import { nextRate, playRate, rateChanged } from '../../playback/rate'
import { openRow } from './row'

// The rows that say how fast, how long and what the player plays by itself.

const SLEEP: [SleepStep, string, string][] = [
  [0, '关闭定时', '不定时自动暂停'],
  [15, '15 分钟', '小憩一会'],
  [30, '30 分钟', '午后小睡'],
  [60, '60 分钟', '睡前放松'],
  [90, '90 分钟', '整张专辑听完'],
  ['track', '播完这首', '当前这首播完就暂停'],
]

function pickSleep() {
  const now = sleepFading()
    ? '当前 · 正在淡出（约 10 秒后暂停）'
    : typeof sleepStep === 'number' && sleepStep
      ? `当前 · 还剩 ${sleepLeft()}`
      : '当前'
  const items = SLEEP.map(([id, name, sub]) =>
    id === sleepStep ? { id, name: `✓ ${name}`, sub: now, on: true } : { id, name, sub },
  )
  _mkPicker(part('#sleepRow'), items, armSleep)
}

declare global {
  interface Window {
    /** For automation. */
    __zvSleepOpen?: typeof pickSleep
  }
}

export function startTimeRows() {
  if (!_CAR_MODE) {
    openRow('sleepRow', {
      open: pickSleep,
      text: sleepText,
      hint: () => '定时关闭：点一下选择 关闭/15/30/60/90 分钟或「播完这首」；到点前 10 秒音量淡出后暂停播放',
      changed: [sleepChanged],
    })
    window.__zvSleepOpen = pickSleep
  }
  openRow('rateRow', {
    open() {
      nextRate()
      setStatus(`⏩ 播放速度：${playRate}x（不变调）`)
    },
    text: () => `${playRate}x`,
    changed: [rateChanged],
  })
}
