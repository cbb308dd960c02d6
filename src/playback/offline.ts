import { setStatus } from '../core/status/status'
import { _onlineBaseReady } from '../online/bases'
import { isWholeHere } from '../storage/hydrate'
import { _zvSkipBadOn } from './auto_skip'
import { playerAudio } from './element'
import { _plIdx, _plItems, currentItem, type PlaylistItem } from './list'
import { _plPlay } from './play'
import { _zvTitle } from './tags'

// A tunnel, an underground garage: the device has no network, and nothing is wrong with the song. One that is on the
// device takes over; without any, the player waits and goes on by itself.

/** Later than this, music that starts by itself would be a surprise. */
const LONGEST_MS = 15 * 60_000

let waiting: { item: PlaylistItem; at: number; since: number } | null = null

/** The song, which comes over the network, has broken off at that second. */
export function networkGone(item: PlaylistItem, at: number) {
  const i = _plItems.indexOf(item)
  const here = _zvSkipBadOn && [..._plItems.slice(i + 1), ..._plItems.slice(0, i)].find(isWholeHere)
  if (here) {
    setStatus(`◌ 没有网络，先播放本机歌曲：${_zvTitle(here)}`)
    return _plPlay(_plItems.indexOf(here), { auto: true })
  }
  waiting = { item, at, since: Date.now() }
  setStatus('◌ 没有网络，恢复后自动继续播放')
}

async function networkBack() {
  const song = waiting
  waiting = null
  if (!song || Date.now() - song.since > LONGEST_MS) return
  await _onlineBaseReady(true)
  if (currentItem() === song.item && playerAudio.error) _plPlay(_plIdx, { auto: true, at: song.at })
}

export function startOffline() {
  addEventListener('online', networkBack)
}
