import type { PlaylistItem } from '../songs/list'
import { __zvDur } from '../storage/durations'
import { isWholeHere } from '../storage/whereabouts'
import { listEl } from './list_state'
import { listDrawn, listRows } from './render'

// Rows show a file's size until the song's length is known. It is measured for the rows that the user sees, once.

const REST_MS = 250
const MOST = 20

/** Tried while this page lives, with or without success. */
const _plDurTried = new Set<string>()
const missing = () => [...listEl().querySelectorAll<HTMLElement>('[data-dur-miss]')]

function _plDurPaint() {
  for (const el of missing()) {
    const length = __zvDur.get(el.dataset.durMiss ?? '')
    if (!length) continue
    el.textContent = __zvDur.mmss(length)
    el.title = '时长'
    delete el.dataset.durMiss
  }
}

function _plDurFill() {
  const songs = new Map()
  for (const el of missing()) {
    const key = el.dataset.durMiss ?? ''
    const it = listRows.rowOf(el)?.row.it
    // Only files of this device: nothing is fetched for a number.
    if (it && isWholeHere(it as PlaylistItem) && !_plDurTried.has(key) && songs.size < MOST)
      songs.set(key, it)
  }
  for (const key of songs.keys()) _plDurTried.add(key)
  if (!songs.size) return
  __zvDur.probeKeys([...songs.keys()], (key) => songs.get(key), _plDurPaint, MOST, _plDurFill)
}

export function startRowLengths() {
  let timer = 0
  listDrawn.on(() => {
    clearTimeout(timer)
    timer = window.setTimeout(_plDurFill, REST_MS)
  })
}
