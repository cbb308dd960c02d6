import { _zvGuessTags, AUDIO_EXT } from './guess_tags'
import { _plKey } from './key'
import { _plItems, type PlaylistItem } from './list'
import { __zvTagSave, _zvTag } from './tags'

// Fills in what neither the user nor the song's file has told, as far as the file's name does.

interface GuessCandidate {
  it: PlaylistItem
  key: string
  t: string
  a: string
  /** Which of the two is missing. */
  addT: boolean
  addA: boolean
}

const now = (item: PlaylistItem) => {
  const tag = _zvTag(item)
  return { t: (tag?.t || item.title || '').trim(), a: (tag?.a || item.artist || '').trim() }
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
    return __zvTagSave(key, {
      ...(addT && !has.t && { t }),
      ...(addA && !has.a && { a }),
      guess: true,
    })
  }).length
