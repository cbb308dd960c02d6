import { paintChosen, setText } from '../../core/controls'
import { part } from '../../core/markup'
import { _CAR_MODE, _TV_MODE } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { two } from '../../core/text'
import {
  _zvTimer,
  _zvTimerDayNear,
  _zvTimerMissedShort,
  _zvTimerNear,
  _zvTimerSet,
  timerChanged,
} from '../../playback/by_itself/timer'
import { _zvDur } from '../../playback/heard/listening'
import { makePopUp } from '../pop_up'
import { openRow } from '../settings/row'

/** The time that is left goes by. */
const PAINT_MS = 5000

const _ZV_TSRC_LABEL: Record<typeof _zvTimer.src, string> = {
  current: '继续当前',
  random: '随机一首',
  fm: '私人FM',
  daily: '每日推荐',
}
function _zvTimerLeftText() {
  const sec = Math.round((_zvTimer.next - Date.now()) / 1000)
  return sec < 60 ? '不到 1 分钟' : _zvDur(sec)
}
const modeName = () => (_zvTimer.mode === 'once' ? '仅一次' : '每天')
const from = () => (_zvTimer.src === 'current' ? '' : ` · ${_ZV_TSRC_LABEL[_zvTimer.src]}`)

/** By remote control: OK takes the time in hand, up and down turn the marked part, right goes on to the minutes, OK
 *  ends. Browsers' own fields need a pointer for it, or a number pad. */
function turnByRemote(field: HTMLInputElement) {
  field.type = 'text'
  field.readOnly = true // no keyboard comes up
  /** What is in hand: 0 the hours, 1 the minutes. */
  let hand = -1
  const take = (part: number) => {
    hand = part
    if (part < 0) field.setSelectionRange(0, 0)
    else field.setSelectionRange(part * 3, part * 3 + 2)
  }
  field.onblur = () => take(-1)
  field.onkeydown = (e) => {
    if (e.key === 'Enter' && !e.repeat) {
      take(hand < 0 ? 0 : -1)
      if (hand === 0) setStatus('↑ ↓ 调整 · ← → 时与分 · OK 完成')
    } else if (hand < 0 || !e.key.startsWith('Arrow')) return
    else if (/Left|Right/.test(e.key)) take(e.key === 'ArrowRight' ? 1 : 0)
    else {
      const count = hand ? 60 : 24
      const turned = field.value.split(':').map(Number)
      turned[hand] = ((turned[hand] ?? 0) + (e.key === 'ArrowUp' ? 1 : count - 1)) % count
      _zvTimerSet(turned.map(two).join(':'))
      take(hand)
    }
    e.preventDefault()
  }
}

declare global {
  interface Window {
    /** For the back key of shells. */
    __zvTimerClose?: () => void
  }
}

export function startTimerPanel() {
  if (_CAR_MODE) return
  let clock = 0
  const popUp = makePopUp('timerPanel', '#timerToggle', () => clearInterval(clock))
  const sources = document.querySelectorAll<HTMLElement>('.timer-src')

  const paint = () => {
    const { enabled, at, mode, next, src, missed } = _zvTimer
    const field = part<HTMLInputElement>('#timerAt')
    if (field.value !== at) field.value = at
    part('.timer-stage').classList.toggle('on', enabled)
    paintChosen(part('#timerDaily'), mode === 'daily')
    paintChosen(part('#timerOnce'), mode === 'once')
    for (const chip of sources) paintChosen(chip, chip.dataset.src === src)
    const toggle = part('#timerToggle')
    setText(toggle, enabled ? '停用' : '启用')
    toggle.classList.toggle('on', enabled)
    toggle.classList.toggle('main', !enabled)
    if (enabled) {
      setText(part('#timerSub'), `下次 ${_zvTimerNear(next)}`)
      setText(part('#timerNext'), `还有 ${_zvTimerLeftText()} · 到点自动开始播放`)
    } else if (missed) {
      const day = _zvTimerDayNear(missed)
      setText(part('#timerSub'), _zvTimerMissedShort())
      setText(part('#timerNext'), `⚠ 上次「仅一次」定时 ${at} 已错过（${day}） · 点「启用」重新设定`)
    } else {
      setText(part('#timerSub'), '到点自动开始播放')
      setText(part('#timerNext'), '尚未启用（点左侧「启用」开启）')
    }
  }

  part('#timerClose').onclick = popUp.close
  window.__zvTimerClose = popUp.close
  if (_TV_MODE) turnByRemote(part('#timerAt'))
  part('#timerAt').onchange = () => _zvTimerSet(part<HTMLInputElement>('#timerAt').value)
  part('#timerDaily').onclick = () => _zvTimerSet(null, 'daily')
  part('#timerOnce').onclick = () => _zvTimerSet(null, 'once')
  for (const chip of sources)
    chip.onclick = () => {
      _zvTimerSet(null, null, null, chip.dataset.src)
      setStatus(`⏰ 定时播放：到点${_ZV_TSRC_LABEL[_zvTimer.src]}`)
    }
  part('#timerToggle').onclick = () => {
    _zvTimerSet(null, null, !_zvTimer.enabled)
    setStatus(
      _zvTimer.enabled ? `⏰ 定时播放：${_zvTimer.at}（${modeName()}${from()}）` : '⏰ 定时播放已停用',
    )
  }

  timerChanged.on(paint)
  openRow('timerRow', {
    open() {
      popUp.open()
      paint()
      clearInterval(clock)
      clock = window.setInterval(paint, PAINT_MS)
    },
    text() {
      if (_zvTimer.enabled) return `${modeName()} ${_zvTimer.at}${from()}`
      return _zvTimer.missed ? `错过 ${_zvTimer.at}` : '未启用'
    },
    hint: () => '定时播放：设一个时间（每天或仅一次），到点自动开始播放；应用需保持运行',
    changed: [timerChanged],
  })
}
