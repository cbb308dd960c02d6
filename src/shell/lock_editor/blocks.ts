import { setText } from '../../core/controls'
import { _imeBind, _imeBusyNow } from '../../core/ime'
import { copyOf, part } from '../../core/markup'
import { _TOUCH_DEV } from '../../core/platform/platform'
import { onSecondTap } from '../../core/second_tap'
import { clamp, leFmt } from '../../core/text'
import { clearLyrics } from '../../lyrics/apply'
import { ruler } from '../../lyrics/clock'
import { _plLocks, _plLocksSave } from '../../lyrics/locks'
import { type LockSegment, type LyricLine, setLyrics } from '../../lyrics/lyric_state'
import { songLength } from '../../playback/position'
import { currentKey } from '../../songs/list'
import { HAND, lvSetSpan, playhead, setFollow, trackHeight, view } from './axis'

// One block for each locked lyric, from its first to its last second. Those of the selected one can be written in.

export interface Row {
  line: LyricLine
  el: HTMLElement
  /** Where it was put last: how far down its block, in percent, and pixels from there; the second that it shows. */
  share: number
  shift: number
  sec: number
}
export interface Block {
  seg: LockSegment
  /** The song that it belongs to. What is typed is saved there, whatever plays by then. */
  key: string
  el: HTMLElement
  rows: Row[]
  /** What its layout was made for. */
  laid: string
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

/** The room between the neighbours, in seconds of the song. */
export function roomOf(seg: LockSegment) {
  const others = segments().filter((other) => other !== seg)
  const min = Math.max(0, ...others.filter(({ end }) => end <= seg.start).map(({ end }) => end))
  const dur = songLength() || Number.POSITIVE_INFINITY
  const max = Math.min(dur, ...others.filter(({ start }) => start >= seg.end).map(({ start }) => start))
  return { min, max }
}

function makeBlock(seg: LockSegment): Block {
  const el = copyOf('lvMarkup', '.lv-seg')
  part('.lv-seg-name', el).textContent = el.ariaLabel = seg.title || '锁定歌词'
  el.tabIndex = 0
  part('#lvSheet').append(el)
  const block: Block = { seg, key: currentKey(), el, rows: [], laid: '' }
  onSecondTap(part('.lv-del', el), () => removeSegment(block))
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
  block.rows = seg.lines
    .filter(({ time }) => Number.isFinite(time))
    .map((line) => {
      const row = copyOf('lvMarkup', editable ? '.lv-line.ed' : '.lv-line:not(.ed)')
      if (editable) bindRow(block, line, row)
      else part('.lv-line-x', row).textContent = line.text || '· · ·'
      return { line, el: row, share: Number.NaN, shift: 0, sec: Number.NaN }
    })
  box.append(...block.rows.map((row) => row.el))
  el.append(box)
  block.laid = ''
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
    const time = next.length ? (line.time + Math.min(...next)) / 2 : reach(seg, line.time + 1, line.time)
    const fresh = { time: Number(time.toFixed(2)), text: '' }
    const hadRoom = block.el.matches('.near')
    seg.lines.push(fresh)
    linesChanged(block)
    if (hadRoom) zoomToWrite(block, songTimeOf(seg, time))
    const added = block.rows.find((other) => other.line === fresh)
    if (added) part('input', added.el).focus({ preventScroll: true })
  }
  part('.lv-line-del', row).onclick = () => {
    // The second click of a double one on a lyric that the first has opened.
    if (performance.now() - selectedAt < 500) return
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

/** The last line may go beyond its lyric's end, which goes along as far as there is room. Returns the line's time. */
export function reach(seg: LockSegment, time: number, least: number, end = seg.end) {
  const zero = songTimeOf(seg, 0)
  const most = Math.max(end, roomOf(seg).max) - zero
  const at = Math.max(least, Math.min(time, most))
  seg.end = Math.max(end, Number((zero + at).toFixed(2)))
  return at
}

let selectedAt = 0
/** `at`: the song's second where the user has tapped. */
export function lvSetSel(seg: LockSegment | null, at?: number) {
  const before = view.sel
  selectedAt = performance.now()
  view.sel = seg
  // The lines would run away under the finger.
  if (seg && view.follow) setFollow(false)
  for (const one of [before, seg]) {
    const block = one && blocks.get(one)
    if (block) lvFillLines(block)
    if (block && one === seg) zoomToWrite(block, at)
  }
}

function lvPersist({ seg, key }: Block) {
  clearTimeout(saveTimer)
  const { key: other = key } = unsaved ?? {}
  unsaved = null
  if (ruler?.seg === seg) setLyrics({ lines: seg.lines.map(({ time, text }) => ({ time, text })) })
  for (const song of new Set([key, other])) _plLocksSave(song)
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
  if (ruler?.seg === seg) clearLyrics()
  if (view.sel === seg) view.sel = null
  _plLocksSave(key)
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
    // A hidden one would lose the focus, and with it what is typed.
    const isWritten = blocks.get(seg)?.el.contains(document.activeElement)
    const inSight = isWritten || (seg.end >= view.win && seg.start <= end)
    const block = blocks.get(seg) ?? (inSight ? makeBlock(seg) : undefined)
    if (!block) continue
    if (block.el.hidden === inSight) block.el.hidden = !inSight
    if (inSight) layBlock(block)
  }
  return list.length
}

/** Zooms in until each line that can be written in has a place of its own. */
function zoomToWrite({ seg, rows }: Block, at = clamp(playhead(), seg.start, seg.end)) {
  const scale = Math.max(HAND / secondsEach(rows), ((rows.length + 1) * HAND) / (seg.end - seg.start))
  if (scale > trackHeight() / view.span) lvSetSpan(trackHeight() / scale, at)
}

/** From one line to the next, on the average. */
function secondsEach(rows: Row[]) {
  const sec = (rows.at(-1)?.line.time ?? 0) - (rows[0]?.line.time ?? 0)
  return sec > 0 ? sec / (rows.length - 1) : Number.POSITIVE_INFINITY
}

/** The row that is being written in. */
const writtenIn = ({ seg, rows }: Block) =>
  seg === view.sel ? rows.find(({ el }) => el.contains(document.activeElement)) : undefined

export function layBlock(block: Block) {
  const { seg, el, rows } = block
  const scale = trackHeight() / view.span
  const written = writtenIn(block)
  const laid = `${seg.start} ${seg.end} ${seg.alignOffsetSec} ${scale} ${written && rows.indexOf(written)}`
  if (laid === block.laid) return
  block.laid = laid
  const height = Math.max(16, (seg.end - seg.start) * scale)
  el.style.top = `${seg.start * scale}px`
  el.style.height = `${height}px`
  setText(part('.lv-times', el), `${leFmt(seg.start)} → ${leFmt(seg.end)}`)
  // Its handles and its ✕ would lie on each other.
  el.classList.toggle('low', height < (_TOUCH_DEV ? 2 * HAND : HAND))

  const shown = rows.filter((row) => {
    const share = shareOf(seg, row.line.time)
    const isCut = (share < -2 || share > 102) && row !== written && !row.el.matches('.dragging')
    if (row.el.hidden !== isCut) row.el.hidden = isCut
    return !isCut
  })
  // How close the lines come decides how much of them is shown.
  const gap = Math.min(secondsEach(shown) * scale, (height - HAND) / shown.length)
  const look = gap > HAND - 1 ? 'near' : gap >= DENSE_PX - 3 || written ? 'dense' : 'far'
  for (const name of ['far', 'dense', 'near']) el.classList.toggle(name, name === look)
  if (look !== 'far') layRows(shown, look === 'near' ? HAND : DENSE_PX, { seg, height, written })
}

/** Of a line that is too close to its neighbours to be more than its words. */
const DENSE_PX = 18

/** How far down its block a line stands, in percent. */
const shareOf = ({ start, end, alignOffsetSec }: LockSegment, time: number) =>
  ((time - (alignOffsetSec || 0)) / Math.max(1, end - start)) * 100

/** Each row stands at its time, or as near to it as its neighbours, the lyric's name above and its end below allow: none
 *  lies on another, nor on those of the next lyric. Rows in their right places go along with another zoom by themselves. */
function layRows(
  rows: Row[],
  size: number,
  { seg, height, written }: { seg: LockSegment; height: number; written?: Row | undefined },
) {
  const others = (height - HAND - (written ? HAND : 0)) / (rows.length - (written ? 1 : 0))
  const sizes = rows.map((row) => (row === written ? HAND : Math.max(0, Math.min(size, others))))
  const shares = rows.map(({ line }) => clamp(shareOf(seg, line.time), 0, 100))
  let free = HAND
  const places = sizes.map((own, i) => {
    const middle = Math.max(free + own / 2, ((shares[i] as number) / 100) * height)
    free = middle + own / 2
    return middle
  })
  free = height
  for (let i = rows.length - 1; i >= 0; i--) {
    const [row, own, share] = [rows[i] as Row, sizes[i] as number, shares[i] as number]
    const middle = Math.min(places[i] as number, free - own / 2)
    free = middle - own / 2
    const shift = Math.round(middle - (share / 100) * height)
    if (share !== row.share || shift !== row.shift) row.el.style.top = `calc(${share}% + ${shift}px)`
    // A text and its translation have one time.
    const sec = rows[i - 1]?.line.time === row.line.time ? Number.NaN : songTimeOf(seg, row.line.time)
    if (!Object.is(sec, row.sec)) part('.lv-line-t', row.el).textContent = Number.isNaN(sec) ? '' : leFmt(sec)
    Object.assign(row, { share, shift, sec })
  }
}
