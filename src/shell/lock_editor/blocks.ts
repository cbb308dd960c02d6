import { setText } from '../../core/controls'
import { _imeBind, _imeBusyNow } from '../../core/ime'
import { copyOf, part } from '../../core/markup'
import { clamp, leFmt } from '../../core/text'
import { _plLockActive, _plManual, setLockActive } from '../../lyrics/clock'
import { _plEndManual, _plSuppressSync } from '../../lyrics/lock_monitor'
import { _plLocks, _plLocksSave } from '../../lyrics/locks'
import { type LockSegment, type LyricLine, setLyrics } from '../../lyrics/lyric_state'
import { currentKey } from '../../songs/list'
import { lvSetSpan, playhead, scrollTo, setFollow, trackHeight, view } from './axis'

// One block for each locked lyric, from its first to its last second. Those of the selected one can be written in.

interface Row {
  line: LyricLine
  el: HTMLElement
  /** Lines of one time stand below each other: a text and its translation. */
  nth: number
}
export interface Block {
  seg: LockSegment
  /** The song that it belongs to. What is typed is saved there, whatever plays by then. */
  key: string
  el: HTMLElement
  rows: Row[]
  /** What its layout was made for. */
  laid: string
  rowsLaid: string
}
const blocks = new Map<LockSegment, Block>()

export const segments = () => _plLocks.get(currentKey())?.segments ?? []
export const blockOf = (el: Element) => {
  const seg = el.closest('.lv-seg')
  return [...blocks.values()].find((block) => block.el === seg)
}
export const rowOf = (block: Block, el: Element) => block.rows.find((row) => row.el.contains(el))

/** Where a line stands in the song. */
const songTimeOf = ({ start, alignOffsetSec }: LockSegment, time: number) =>
  start + time - (alignOffsetSec || 0)

const ROW_PX = { near: 36, dense: 18 }

function makeBlock(seg: LockSegment): Block {
  const el = copyOf('lvMarkup', '.lv-seg')
  part('.lv-seg-name', el).textContent = el.ariaLabel = seg.title || '锁定歌词'
  el.tabIndex = 0
  part('#lvSheet').append(el)
  const block: Block = { seg, key: currentKey(), el, rows: [], laid: '', rowsLaid: '' }
  part('.lv-del', el).onclick = () => removeSegment(block)
  el.onkeydown = (e) => {
    if (e.target !== el || (e.key !== 'Enter' && e.key !== ' ')) return
    e.preventDefault()
    e.stopPropagation()
    lvSetSel(view.sel === seg ? null : seg)
  }
  lvFillLines(block)
  blocks.set(seg, block)
  if (seg === view.sel) zoomToWrite(block)
  return block
}

/** Draws the lines anew. */
function lvFillLines(block: Block) {
  const { seg, el } = block
  const editable = seg === view.sel
  el.classList.toggle('sel', editable)
  el.querySelector('.lv-lines')?.remove()
  const box = document.createElement('div')
  box.className = 'lv-lines'
  let [before, nth] = [Number.NaN, 0]
  block.rows = seg.lines
    .filter(({ time }) => Number.isFinite(time))
    .map((line) => {
      nth = line.time === before ? nth + 1 : 0
      before = line.time
      const row = copyOf('lvMarkup', editable ? '.lv-line.ed' : '.lv-line:not(.ed)')
      if (editable) bindRow(block, line, row)
      else part('.lv-line-x', row).textContent = line.text || '· · ·'
      return { line, el: row, nth }
    })
  box.append(...block.rows.map((row) => row.el))
  el.append(box)
  block.laid = block.rowsLaid = ''
}

function bindRow(block: Block, line: LyricLine, row: HTMLElement) {
  const { seg } = block
  const input = part<HTMLInputElement>('input', row)
  input.value = line.text
  _imeBind(input)
  input.oninput = () => {
    line.text = input.value
    lvSaveSoon(block)
  }
  input.onkeydown = (e) => {
    if (_imeBusyNow(input, e)) return
    if (e.key === 'Escape') {
      e.preventDefault()
      block.el.focus({ preventScroll: true })
    }
    if (e.key !== 'Enter') return
    e.preventDefault()
    const next = seg.lines.map(({ time }) => time).filter((time) => time > line.time)
    const time = next.length ? (line.time + Math.min(...next)) / 2 : line.time + 1
    const fresh = { time: Number(time.toFixed(2)), text: '' }
    seg.lines.push(fresh)
    linesChanged(block)
    const added = block.rows.find((other) => other.line === fresh)
    if (added) part('input', added.el).focus({ preventScroll: true })
  }
  part('.lv-line-del', row).onclick = () => {
    seg.lines = seg.lines.filter((other) => other !== line)
    linesChanged(block)
  }
}

/** Lines came, went or have another time. */
export function linesChanged(block: Block) {
  block.seg.lines.sort((a, b) => a.time - b.time)
  lvPersist(block)
  lvFillLines(block)
  layBlock(block)
}

export function lvSetSel(seg: LockSegment | null) {
  const before = view.sel
  view.sel = seg
  // The lines would run away under the finger.
  if (seg && view.follow) setFollow(false)
  for (const one of [before, seg]) {
    const block = one && blocks.get(one)
    if (block) lvFillLines(block)
    if (block && one === seg) zoomToWrite(block)
  }
}

const isOnScreen = (seg: LockSegment) =>
  _plManual ? _plManual.kind === 'lock' && _plManual.seg === seg : _plLockActive === seg

function lvPersist({ seg, key }: Block) {
  clearTimeout(saveTimer)
  const { key: other = key } = unsaved ?? {}
  unsaved = null
  // First: saving also keeps what is on screen.
  if (isOnScreen(seg)) setLyrics({ lines: seg.lines.map(({ time, text }) => ({ time, text })) })
  for (const song of new Set([key, other])) _plLocksSave(song)
  _plSuppressSync(true)
}

let saveTimer = 0
let unsaved: Block | null = null
/** While the user types. */
function lvSaveSoon(block: Block) {
  if (unsaved && unsaved !== block) lvPersist(unsaved)
  unsaved = block
  clearTimeout(saveTimer)
  saveTimer = window.setTimeout(lvPersist, 500, block)
}

function removeSegment({ seg, key }: Block) {
  const record = _plLocks.get(key)
  if (!record) return
  record.segments.splice(record.segments.indexOf(seg), 1)
  if (_plManual?.kind === 'lock' && _plManual.seg === seg) _plEndManual()
  if (_plLockActive === seg) setLockActive(null)
  if (view.sel === seg) view.sel = null
  _plLocksSave(key)
  _plSuppressSync(true)
}

/** Puts the blocks in sight at their places. The sheet that they lie on moves with the song: only a block that has
 *  changed, or another zoom, lays out anything. */
export function layBlocks() {
  const list = segments()
  const known = new Set(list)
  for (const [seg, { el }] of blocks) {
    if (known.has(seg)) continue
    el.remove()
    blocks.delete(seg)
    if (view.sel === seg) view.sel = null
  }
  const end = view.win + view.span
  for (const seg of list) {
    const inSight = seg.end >= view.win && seg.start <= end
    const block = blocks.get(seg) ?? (inSight ? makeBlock(seg) : undefined)
    if (!block) continue
    if (block.el.hidden === inSight) block.el.hidden = !inSight
    if (inSight) layBlock(block)
  }
  return list.length
}

/** Pixels that each row has, on the average. */
function rowRoom({ rows }: Block) {
  const [first = 0, last = 0] = [rows[0]?.line.time, rows.at(-1)?.line.time]
  const sec = last > first ? (last - first) / (rows.length - 1) : Number.POSITIVE_INFINITY
  return (sec * trackHeight()) / view.span
}

/** Lines that are to be written in must not lie upon each other. */
function zoomToWrite(block: Block) {
  const room = rowRoom(block)
  if (room >= 14) return
  lvSetSpan((view.span * room) / ROW_PX.dense)
  const now = playhead()
  if (now >= block.seg.start && now <= block.seg.end) scrollTo(now - view.span / 3)
}

export function layBlock(block: Block) {
  const { seg, el, rows } = block
  const scale = trackHeight() / view.span
  const laid = `${seg.start} ${seg.end} ${seg.alignOffsetSec} ${scale}`
  if (laid === block.laid) return
  block.laid = laid
  const height = Math.max(16, (seg.end - seg.start) * scale)
  el.style.top = `${seg.start * scale}px`
  el.style.height = `${height}px`
  setText(part('.lv-times', el), `${leFmt(seg.start)} → ${leFmt(seg.end)}`)

  // How close the lines come decides how much of them is shown.
  const gap = rowRoom(block)
  // A new line must not hide the one that is being written.
  const least = seg === view.sel ? 9 : 15
  const look = gap < least ? 'far' : gap < 34 ? 'dense' : 'near'
  for (const name of ['far', 'dense', 'near']) el.classList.toggle(name, name === look)
  const firstShown = Math.min(
    ...rows.map(({ line }) => shareOf(seg, line.time)).filter((share) => share >= -2),
  )
  el.classList.toggle('tight', look !== 'far' && (firstShown / 100) * height < 44)
  layRows(block, look)
}

/** How far down its block a line stands, in percent. */
const shareOf = ({ start, end, alignOffsetSec }: LockSegment, time: number) =>
  ((time - (alignOffsetSec || 0)) / Math.max(1, end - start)) * 100

/** The rows go along with their block: another zoom leaves them alone. */
function layRows(block: Block, look: 'far' | 'dense' | 'near') {
  const { seg, rows } = block
  const laid = `${seg.start} ${seg.end} ${seg.alignOffsetSec} ${look}`
  if (look === 'far' || laid === block.rowsLaid) return
  block.rowsLaid = laid
  for (const { line, el: row, nth } of rows) {
    const share = shareOf(seg, line.time)
    row.hidden = share < -2 || share > 102
    if (row.hidden) continue
    row.style.top = `calc(${clamp(share, 0, 100).toFixed(3)}% + ${nth * ROW_PX[look]}px)`
    part('.lv-line-t', row).textContent = nth ? '' : leFmt(songTimeOf(seg, line.time))
  }
}
