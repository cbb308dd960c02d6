import { playerAudio } from '../audio/element'
import { features } from '../audio/features'
import { setText } from '../core/controls'
import { every, seen } from '../core/every'
import { copyOf } from '../core/markup'
import { clamp } from '../core/text'
import { shownLength, songLength, songTime } from '../playback/position'
import { __zvDur } from '../storage/durations'
import { _plTab, listEl } from './list_state'
import { panelOpen, panelToggled } from './panel/panel'
import { listDrawn } from './render'
import { _plSelMode } from './selection'
import { slideName, withFrame } from './slide_name'

// What lives on the row of the song that plays: its tempo, the time that is left, and a title that slides when it is
// too long.

const TICK_MS = 1000
const BPM_GRACE_MS = 4000
const SAMPLES = 6

const playingRow = () => listEl().querySelector<HTMLElement>('.pl-item.active')
const cell = (row: HTMLElement, name: string) => row.querySelector<HTMLElement>(`.${name}`)

/** The row that carries the tempo, the last readings, and since when they have been no tempo (0: they are one). */
let bpm = { key: '', readings: [] as number[], lostAt: 0 }

/** The middle of the last readings: the detector jumps at times. */
function _plBpmMedian(readings: number[], reading: number) {
  readings.push(reading)
  if (readings.length > SAMPLES) readings.shift()
  return [...readings].sort((a, b) => a - b)[readings.length >> 1] as number
}

function _plBpmSync() {
  const row = playingRow()
  const key = row?.dataset.key ?? ''
  if (key !== bpm.key) bpm = { key, readings: [], lostAt: 0 }
  if (!row) return
  const chip = cell(row, 'pl-bpm')
  // Before the first song plays, the picture follows the computer's own sound.
  const hears = features.source === 'player' && features.bpm >= 60 && features.bpm <= 200
  if (!hears) {
    // The detector has gaps of a second or two.
    bpm.lostAt ||= performance.now()
    if (performance.now() - bpm.lostAt > BPM_GRACE_MS) chip?.remove()
    return
  }
  bpm.lostAt = 0
  const shown = chip ?? copyOf('plRowMarkup', '.pl-bpm')
  setText(cell(shown, 'bpm-n'), String(Math.round(_plBpmMedian(bpm.readings, features.bpm))))
  if (!chip) row.insertBefore(shown, cell(row, 'pl-size'))
}

/** The line along the row's lower edge, and the time that is left in place of the length. */
function _plCdPaint() {
  const row = playingRow()
  const length = songLength()
  const at = songTime()
  if (!row || _plSelMode || !(length > 0) || !Number.isFinite(at)) return
  const { paused, ended } = playerAudio
  let line = cell(row, 'pl-row-prog')
  if (!line) {
    line = copyOf('plRowMarkup', '.pl-row-prog')
    row.append(line)
  }
  line.style.transform = `scaleX(${clamp(at / length, 0, 1).toFixed(4)})`
  line.style.opacity = paused ? '0.4' : '1'

  const end = cell(row, 'pl-size')
  if (!end || row.dataset.cloud || _plTab === 'online') return // downloads are told there
  const total = __zvDur.mmss(shownLength())
  if (paused || ended) {
    if (!end.textContent?.startsWith('−')) return
    setText(end, total)
    end.title = '时长'
    end.classList.remove('cd-soon')
    return
  }
  const rest = Math.max(0, length - at)
  if (rest < 0.6) return // the next song takes over
  setText(end, `−${__zvDur.mmss(Math.floor(rest))} / ${total}`)
  end.title = '剩余 / 总长（播完自动切下一首）'
  delete end.dataset.durMiss
  end.classList.toggle('cd-soon', rest <= 15)
}

let sliding: HTMLElement | null = null

const _plNameMarquee = withFrame(() => {
  const row = playingRow()
  const name = row && cell(row, 'pl-name')
  if (sliding) slideName(sliding, false)
  sliding = name
  if (name) slideName(name)
})

export function startPlayingRow() {
  const tick = () => {
    _plBpmSync()
    _plCdPaint()
  }
  panelToggled.on(every(TICK_MS, tick, () => panelOpen() && seen()))
  let known: HTMLElement | null = null
  listDrawn.on(() => {
    tick()
    const row = playingRow()
    if (row !== known) _plNameMarquee()
    known = row
  })
  addEventListener('resize', _plNameMarquee)
}
