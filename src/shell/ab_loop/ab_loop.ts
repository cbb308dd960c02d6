/*
 * Lets the user repeat a stretch of the song between two points, A and B. The points belong to the
 * playback module and are read here as live imports; the buttons only ask it to set, nudge or
 * clear them. A change there repaints the panel if it is open, and a timer repaints it meanwhile,
 * so that the marker keeps up with the song.
 */
import { setText } from '../../core/controls'
import { layerOpen } from '../../core/layers'
import { part } from '../../core/markup'
import { setStatus } from '../../core/status/status'
import { clamp, fmtTime } from '../../core/text'
import {
  abA,
  abActive,
  abB,
  abChanged,
  abClear,
  abHook,
  abLength,
  abLoops,
  abNudgeA,
  abNudgeB,
  abPlays,
  abSetA,
  abSetB,
  abTime,
} from '../../playback/by_itself/ab_loop'
import { playStateChanged } from '../../songs/events'
import { makePopUp } from '../pop_up'
import { openRow } from '../settings/row'

const PAINT_MS = 100

/** 1:05.3 */
const format = (sec: number | null) => (sec === null ? '未设置' : fmtTime(sec).replace(/^0(?=\d:)/, ''))

/**
 * A is tested first, so a B without an A still reads as off.
 */
const rowText = () => {
  if (abA === null) return '关'
  if (abB === null) return '已设 A'
  return abPlays() ? '循环中' : '待播放'
}

declare global {
  interface Window {
    __zvAB: typeof abHook & { open(): void; close(): void }
    __zvAbClose(): void
  }
}

export function startAbPanel() {
  let follow = 0
  const popUp = makePopUp('abPanel', '#abSetA', () => clearInterval(follow))
  const open = () => {
    popUp.open()
    paint()
    // If the panel is opened twice, the first timer would run on with its number lost.
    clearInterval(follow)
    follow = window.setInterval(paint, PAINT_MS)
  }
  part('#abClose').onclick = popUp.close
  window.__zvAbClose = popUp.close

  part('#abSetA').onclick = () => {
    if (abSetA()) setStatus(`🅰 A 点：${format(abA)}${abB === null ? '（再设 B 点）' : '（循环已启动）'}`)
  }
  part('#abSetB').onclick = () => {
    if (abSetB()) setStatus(`🅱 B 点：${format(abB)} · 循环 ${format(abA)} → ${format(abB)}`)
    else setStatus('⚠ B 点要在 A 点之后（至少 0.2 秒）')
  }
  part('#abClear').onclick = () => {
    abClear()
    setStatus('✖ A-B 循环已清除')
  }
  part('#abAM').onclick = () => abNudgeA(-0.1)
  part('#abAP').onclick = () => abNudgeA(0.1)
  part('#abBM').onclick = () => abNudgeB(-0.1)
  part('#abBP').onclick = () => abNudgeB(0.1)

  openRow('abRow', { open, text: rowText, changed: [abChanged, playStateChanged] })
  abChanged.on(() => {
    part('#abRow').classList.toggle('on', abActive())
    // A closed panel can skip this, because opening it paints it anew.
    if (layerOpen('abPanel')) paint()
  })
  // The spread copies the members of abHook as they are now; one replaced there later does not
  // show up here.
  window.__zvAB = { ...abHook, open, close: popUp.close }
}

function paint() {
  const length = abLength()
  for (const [id, point] of [
    ['#abA', abA],
    ['#abB', abB],
  ] as const) {
    setText(part(id), format(point))
    part(id).classList.toggle('unset', point === null)
  }
  const info = []
  if (length > 0) info.push(`本曲 ${format(length)}`)
  if (abA !== null && abB !== null && abB > abA) info.push(`片段 ${format(abB - abA)}`)
  if (abLoops) info.push(`已循环 ${abLoops} 次`)
  setText(part('#abInfo'), info.join(' · '))

  // Place on the line in percent: second 50 of 200 gives '25'. An unset point or an unknown length
  // gives '0', which also avoids dividing by zero.
  const share = (sec: number | null) => String(length > 0 ? clamp(((sec ?? 0) / length) * 100, 0, 100) : 0)
  const line = part('#abLine')
  line.classList.toggle('none', !abActive())
  line.style.setProperty('--a', share(abA))
  line.style.setProperty('--b', share(abB))
  line.style.setProperty('--t', share(abTime()))

  // The light shows the next step: on A while B is still to be set, then on B.
  part('#abSetA').classList.toggle('on', abA !== null && abB === null)
  part('#abSetB').classList.toggle('on', abB !== null)
  const lock = (ids: string[], locked: boolean) => {
    for (const id of ids) part<HTMLButtonElement>(id).disabled = locked
  }
  lock(['#abClear'], abA === null && abB === null)
  lock(['#abAM', '#abAP'], abA === null)
  lock(['#abBM', '#abBP'], abB === null)
}
