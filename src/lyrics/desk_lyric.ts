import { playerAudio } from '../audio/element'
import { event } from '../core/events'
import { inDesktopShell } from '../core/platform/platform'
import { storedFlag, storeFlag } from '../core/store'
import { songLength, songTime } from '../playback/position'
import { currentSongSec } from './clock'
import { _lrcIdxAt, heardOf, lyrics } from './lyric_state'

// The desktop shell can show the lyric in a window of its own, above all others. The page tells it what to show.

interface DeskLyricSnapshot {
  cur: string
  next: string
  title: string
  artist: string
  playing: boolean
  pos: number
  dur: number
}

interface LyricWindow {
  show(): void
  hide(): void
  update(snapshot: object): void
  /** The user may close the window itself. */
  onState?(told: (state?: { visible?: boolean }) => void): void
  status?(): unknown
}

declare global {
  interface DesktopBridge {
    lyric: LyricWindow
  }
  interface Window {
    /** For the shell, and for diagnostics. */
    __zvDeskLyric?: {
      get(): boolean
      set(on: boolean): boolean
      status(): unknown
      push(): void
      snapshot(): DeskLyricSnapshot
      send(record?: object): void
    }
  }
}

const KEY = 'zv_desk_lyric'
const PUSH_MS = 250
const FIRST_MS = 900

export let deskLyricOn = false
export const deskLyricChanged = event('deskLyricChanged')
export const hasDeskLyric = () => inDesktopShell && !!window.zvPC?.lyric

/** What the shell cannot do now, it may do next time. */
function ask<T>(what: (shell: LyricWindow) => T): T | null {
  try {
    return window.zvPC?.lyric ? what(window.zvPC.lyric) : null
  } catch {
    return null
  }
}

function snapshot(): DeskLyricSnapshot {
  const { sung, hidden, title, artist } = lyrics
  const lines = hidden ? [] : sung
  const now = currentSongSec()
  const first = lines[0]
  const at = first && first.time <= now ? _lrcIdxAt(now, lines) : -1
  return {
    cur: heardOf(lines[at]),
    next: heardOf(lines[at + 1]),
    title: title || '',
    artist: artist || '',
    playing: !playerAudio.paused,
    pos: songTime() || 0,
    dur: songLength() || 0,
  }
}

const send = (record: object = {}) => void ask((shell) => shell.update(record))
function push() {
  if (deskLyricOn) send(snapshot())
}

let timer = 0
function keep(on: boolean) {
  deskLyricOn = on
  storeFlag(KEY, on)
  watch()
  deskLyricChanged()
}
function watch() {
  clearInterval(timer)
  if (deskLyricOn) timer = window.setInterval(push, PUSH_MS)
}
const apply = () => void ask((shell) => (deskLyricOn ? shell.show() : shell.hide()))

export function setDeskLyric(on: boolean) {
  keep(on)
  apply()
}

export function startDeskLyric() {
  if (!hasDeskLyric()) return
  deskLyricOn = storedFlag(KEY)
  apply()
  watch()
  setTimeout(push, FIRST_MS)
  ask((shell) =>
    shell.onState?.((state) => {
      if (state?.visible === false && deskLyricOn) keep(false)
    }),
  )
  window.__zvDeskLyric = {
    get: () => deskLyricOn,
    set(on) {
      setDeskLyric(!!on)
      push()
      return deskLyricOn
    },
    status: () => ask((shell) => shell.status?.()) ?? null,
    push,
    snapshot,
    send,
  }
}
