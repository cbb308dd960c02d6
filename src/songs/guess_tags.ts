import { _plKey } from './key'
import { _plItems, type PlaylistItem } from './list'
import { __zvTagSave, _zvTag } from './tags'

// Titles and artists out of file names: "乐队 - 晴天", "01. 晴天".

export const AUDIO_EXT = /\.(mp3|m4a|flac|wav|ogg|aac|opus|wma|ape|aiff|alac)$/i
const PAIR = /^(.{1,60}?)\s*-\s*(.{1,120})$/s
const TRACK = /^\s*(?:disc\s*\d+\s*[-.]?\s*)?\d{1,3}[.、)]?\s+/i
const MOST_CHARS = 120

interface GuessCandidate {
  it: PlaylistItem
  key: string
  t: string
  a: string
  /** Which of the two is missing. */
  addT: boolean
  addA: boolean
}

export function _zvGuessTags(name: string): { t: string; a: string } {
  const whole = name
    .replace(AUDIO_EXT, '')
    .replace(/[０-９]/g, (digit) => String.fromCharCode(digit.charCodeAt(0) - 0xfee0))
    .replace(/[–—−]/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
  const [, left = '', right = whole] = PAIR.exec(whole) ?? []
  const artist = /^\d{1,3}$/.test(left.trim()) ? '' : left.trim()
  const title = right.replace(TRACK, '').trim() || whole
  return { t: title.slice(0, MOST_CHARS), a: artist.slice(0, MOST_CHARS) }
}

const now = (item: PlaylistItem) => {
  const tag = _zvTag(item)
  return {
    t: (tag?.t || item.title || '').trim(),
    a: (tag?.a || item.artist || '').trim(),
    al: tag?.al ?? '',
  }
}

/** The songs of the list that lack a title or an artist which their name tells. */
export function _zvGuessList(max = 200): GuessCandidate[] {
  const found: GuessCandidate[] = []
  for (const it of _plItems) {
    if (found.length >= max) break
    if (it.online || !it.name) continue
    const has = now(it)
    if (has.t && has.a) continue
    const { t, a } = _zvGuessTags(it.name)
    const addA = !has.a && !!a
    const addT = !has.t && !!t && t !== it.name.replace(AUDIO_EXT, '').trim()
    if (addA || addT) found.push({ it, key: _plKey(it), t, a, addT, addA })
  }
  return found
}

/** Fills only what is missing. Returns how many songs got something. */
export const _zvGuessApply = (list: readonly GuessCandidate[]) =>
  list.filter(({ it, key, t, a, addT, addA }) => {
    const has = now(it)
    return __zvTagSave(key, { t: has.t || (addT && t) || '', a: has.a || (addA && a) || '', al: has.al })
  }).length
