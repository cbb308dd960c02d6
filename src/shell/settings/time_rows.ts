import { setStatus } from '../../core/status/status'
import { nextRate, playRate, rateChanged } from '../../playback/rate'
import { openRow } from './row'

// The rows that say how fast, how long and what the player plays by itself.

export function startTimeRows() {
  openRow('rateRow', {
    open() {
      nextRate()
      setStatus(`⏩ 播放速度：${playRate}x（不变调）`)
    },
    text: () => `${playRate}x`,
    changed: [rateChanged],
  })
}
