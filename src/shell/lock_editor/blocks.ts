import { setText } from '../../core/controls'
import { _imeBind, _imeBusyNow } from '../../core/ime'
import { copyOf, part } from '../../core/markup'
import { _TOUCH_DEV } from '../../core/platform/platform'
import { onSecondTap } from '../../core/second_tap'
import { clamp, leFmt } from '../../core/text'
import { clearLyrics } from '../../lyrics/apply'
import { ruler } from '../../lyrics/clock'
import { _plLocks, _plLocksSave, covers } from '../../lyrics/locks'
import { type LockSegment, type LyricLine, setLyrics } from '../../lyrics/lyric_state'
import { DENSE_PX, HAND, lvSetSpan, secondsEach, setFollow, song, trackHeight, view } from './axis'

// One block for each locked lyric, from its first to its last second. Those of the selected one can be written in.

export interface Row {
  line: LyricLine
  el: HTMLElement
  /** Where it was put last: how far down its block, in percent, and pixels from there. */
  share: number
  shift: number
  /** The same in pixels. */
  top: number
  /** The second that it shows. */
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

export const segments = () => _plLocks.get(song.key)?.segments ?? []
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
  const dur = song.length || Number.POSITIVE_INFINITY
  const max = Math.min(dur, ...others.filter(({ start }) => start >= seg.end).map(({ start }) => start))
  return { min, max }
}

function makeBlock(seg: LockSegment): Block {
  const el = copyOf('lvMarkup', '.lv-seg')
  part('.lv-seg-name', el).textContent = el.ariaLabel = seg.title || '锁定歌词'
  el.tabIndex = 0
  part('#lvSheet').append(el)
  const block: Block = { seg, key: song.key, el, rows: [], laid: '' }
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

/** Draws the lines anew. `begun`: one in which nothing is written yet. */
function lvFillLines(block: Block, begun?: LyricLine) {
  const { seg, el } = block
  const editable = seg === view.sel
  el.classList.toggle('sel', editable)
  el.querySelector('.lv-lines')?.remove()
  const box = document.createElement('div')
  box.className = 'lv-lines'
  block.rows = [...seg.lines, ...(begun ? [begun] : [])]
    .sort(byTime)
    .filter(({ time }) => Number.isFinite(time))
    .map((line) => {
      const row = copyOf('lvMarkup', editable ? '.lv-line.ed' : '.lv-line:not(.ed)')
      if (editable) bindRow(block, line, row)
      else part('.lv-line-x', row).textContent = line.text || '· · ·'
      return { line, el: row, share: Number.NaN, shift: 0, top: 0, sec: Number.NaN }
    })
  box.append(...block.rows.map((row) => row.el))
  el.append(box)
  block.laid = ''
}

const byTime = (a: LyricLine, b: LyricLine) => a.time - b.time

function bindRow(block: Block, line: LyricLine, row: HTMLElement) {
  const { seg } = block
  // People press Enter to end a correction, too: the line that it begins is one only when something is written.
  const isBegun = !seg.lines.includes(line)
  const input = part<HTMLInputElement>('input', row)
  input.value = line.text
  _imeBind(input)
  input.oninput = () => {
    line.text = input.value
    if (isBegun) {
      seg.lines = seg.lines.filter((other) => other !== line)
      if (line.text) seg.lines = [...seg.lines, line].sort(byTime)
    }
    lvSaveSoon(block)
  }
  if (isBegun)
    input.onblur = () => {
      // It also comes when the whole page loses the focus, and from a row that goes.
      if (line.text || document.activeElement === input || !row.isConnected) return
      block.rows = block.rows.filter(({ el }) => el !== row)
      block.laid = ''
      row.remove()
    }
  input.onkeydown = (e) => {
    if (_imeBusyNow(input, e)) return
    if (e.key === 'Escape') {
      e.preventDefault()
      block.el.focus({ preventScroll: true })
    }
    if (e.key !== 'Enter') return
    e.preventDefault()
    if (isBegun && !line.text) return block.el.focus({ preventScroll: true })
    const next = seg.lines.map(({ time }) => time).filter((time) => time > line.time)
    const time = next.length ? (line.time + Math.min(...next)) / 2 : reach(seg, line.time + 1, line.time)
    const fresh = { time: Number(time.toFixed(2)), text: '' }
    const hadRoom = block.el.matches('.near')
    lvFillLines(block, fresh)
    layBlock(block)
    if (hadRoom) zoomToWrite(block, songTimeOf(seg, time))
    const added = block.rows.find((other) => other.line === fresh)
    if (added) part('input', added.el).focus({ preventScroll: true })
  }
  part('.lv-line-del', row).onclick = (e) => {
    if (isSecondClick(e)) return
    secondUntil = performance.now() + 300
    seg.lines = seg.lines.filter((other) => other !== line)
    linesChanged(block)
  }
}

/** Lines came, went or have another time. */
export function linesChanged(block: Block) {
  block.seg.lines.sort(byTime)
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

let secondUntil = 0
/** The second one of a double click is not meant for what the first has brought there. */
export const isSecondClick = ({ timeStamp }: Event) => timeStamp < secondUntil

/** `at`: the song's second where the user has tapped. */
export function lvSetSel(seg: LockSegment | null, at?: number) {
  const before = view.sel
  secondUntil = performance.now() + 500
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

/** Where the song has come to, in pixels of the sheet. Where lines are too close to stand at their times it keeps to the
 *  one that is sung. */
export function headPlace(scale: number) {
  const place = song.at * scale
  const seg = segments().find((one) => covers(one, song.at))
  const block = seg && blocks.get(seg)
  if (!block || block.el.matches('.far')) return place
  const time = song.at - songTimeOf(seg, 0)
  let [least, most] = [0, Number.POSITIVE_INFINITY]
  let sung = Number.NaN
  for (const { el, line, top } of block.rows) {
    if (el.hidden) continue
    if (line.time > time) {
      most = top - 1
      break
    }
    // A translation goes with its text.
    if (line.time !== sung) least = top + 1
    sung = line.time
  }
  const zero = seg.start * scale
  return zero + Math.min(most, Math.max(least, place - zero))
}

/** Zooms in until each line that can be written in has a place of its own. */
function zoomToWrite({ seg, rows }: Block, at = clamp(song.at, seg.start, seg.end)) {
  // With room to spare: else all lines would stand as late as the lyric's name makes the first one.
  const scale = Math.max(
    (1.3 * HAND) / secondsEach(linesOf(rows)),
    ((rows.length + 1) * HAND) / (seg.end - seg.start),
  )
  if (scale > trackHeight() / view.span) lvSetSpan(trackHeight() / scale, at)
}

const linesOf = (rows: Row[]) => rows.map(({ line }) => line)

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
  const gap = Math.min(secondsEach(linesOf(shown)) * scale, (height - HAND) / shown.length)
  const look = gap > HAND - 1 ? 'near' : gap >= DENSE_PX - 3 || written ? 'dense' : 'far'
  for (const name of ['far', 'dense', 'near']) el.classList.toggle(name, name === look)
  if (look !== 'far') layRows(shown, look === 'near' ? HAND : DENSE_PX, { seg, height, written })
}

/** How far down its block a line stands, in percent. */
const shareOf = ({ start, end, alignOffsetSec }: LockSegment, time: number) =>
  ((time - (alignOffsetSec || 0)) / Math.max(1, end - start)) * 100

/** Each row begins at its time, or as near to it as its neighbours, the lyric's name above and its end below allow: none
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
    const top = Math.max(free, ((shares[i] as number) / 100) * height)
    free = top + own
    return top
  })
  free = height
  for (let i = rows.length - 1; i >= 0; i--) {
    const [row, own, share] = [rows[i] as Row, sizes[i] as number, shares[i] as number]
    const top = Math.min(places[i] as number, free - own)
    free = top
    const shift = Math.round(top - (share / 100) * height)
    if (share !== row.share || shift !== row.shift) row.el.style.top = `calc(${share}% + ${shift}px)`
    // A text and its translation have one time.
    const sec = rows[i - 1]?.line.time === row.line.time ? Number.NaN : songTimeOf(seg, row.line.time)
    if (!Object.is(sec, row.sec)) part('.lv-line-t', row.el).textContent = Number.isNaN(sec) ? '' : leFmt(sec)
    Object.assign(row, { share, shift, top, sec })
  }
}
