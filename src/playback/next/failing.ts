import { onPlayer } from '../../audio/element'
import { _runLog } from '../../core/runlog/runlog'
import { ask } from '../../core/server/ask'
import { setStatus } from '../../core/status/status'
import { libraryOf } from '../../online/channels'
import { songChanging } from '../../songs/events'
import { _plIdx, currentItem, type PlaylistItem } from '../../songs/list'
import { songMissing } from '../play'
import { _plNext, _plSrcPlayKey, nextAlive } from '../transport'
import { _zvSkipBadOn, retryRuns } from './auto_skip'

// Songs that nobody has: they are dead until they are asked for again, and another one plays.

const SKIP_MS = 400
const ANSWER_MS = 3000
const MOST = 3

/** Dead songs skipped since one last sounded. A library that is offline as a whole is not run through. */
let skipped = 0

export function startFailing() {
  songChanging.on(() => retryRuns(0))
  songMissing.on(() => _plNext())
  onPlayer('playing', () => {
    skipped = 0
  })
}

/** Whether the song's library is there at all. A tunnel answers for one that is not, with a 502 and its kin. */
const isThere = (item: PlaylistItem) =>
  ask(libraryOf(item), 'GET /api/health', { ms: ANSWER_MS }).then(
    ({ status }) => status < 502,
    () => false,
  )

/** The current song cannot be had from its library: the next one that can takes over. */
export async function _plDeadStrike(item: PlaylistItem, why: string) {
  if (item !== currentItem()) return
  item._dead = true
  _runLog('pl', `dead idx=${_plIdx} why=${why} name=${item.name.slice(0, 40)}`)
  retryRuns(ANSWER_MS)
  const songOnly = await isThere(item)
  retryRuns(0)
  if (item !== currentItem()) return
  // Nothing is wrong with the others: it is skipped like any broken song.
  if (songOnly) return _zvSkipBadOn || setStatus('⚠️ 这首歌无法播放（文件可能已损坏），可点「下一首」')
  const next = nextAlive()
  if (!next) return setStatus('⚠️ 队列里的歌都取不到文件（原曲库可能已下线）。请重新连接曲库或重新导入歌曲。')
  if (!_zvSkipBadOn)
    return setStatus('⚠️ 这首歌的文件取不到（原曲库可能已下线）。可点「下一首」，或重新连接曲库后再试。')
  if (skipped >= MOST)
    return setStatus(`⚠️ 连续多首都取不到文件，已暂停：${item.name.slice(0, 20)}。请检查曲库连接。`)
  skipped++
  setStatus(`⚠️ 取不到音频（曲库可能已下线），已跳过：${item.name.slice(0, 24) || '这首歌'}`)
  setTimeout(() => {
    if (currentItem() === item) _plSrcPlayKey(next, true)
  }, SKIP_MS)
}
