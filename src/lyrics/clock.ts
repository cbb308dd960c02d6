import { _plAudioEl } from '../audio/element'
import { features } from '../audio/features'
import { songTime } from '../playback/position'
import { _plLockActive, _plManual } from './locks'
import { lyrics } from './lyric_state'

/** Seconds of the page's own clock. */
export const pageSec = () => performance.now() / 1000

/** Which second of the lyric's own time is heard now. */
export function currentSongSec(): number {
  if (!lyrics.lines.length) return 0
  return lyricSec() + lyrics.userOffsetSec
}

function lyricSec() {
  if (features.source === 'player') {
    if (_plManual) return songSec() - _plManual.anchorTime + _plManual.anchorLyricSec
    if (_plLockActive) return songSec() - _plLockActive.start
    if (lyrics.songOffsetSec !== null) return songSec() + lyrics.songOffsetSec
  }
  return lyrics.audioOffsetSec + pageSec() - lyrics.wallTimeAtLyricSec
}

/** The lyric, without the user's correction, stands at this second now. Beside the player it belongs to the song:
 *  pauses, jumps and other speeds take it along. Beside other sound it runs on by itself. */
export function setLyricSec(sec: number) {
  lyrics.audioOffsetSec = sec
  lyrics.wallTimeAtLyricSec = pageSec()
  lyrics.songOffsetSec = features.source === 'player' ? sec - songSec() : null
}

/** What has timed the lyric until now is about to end: it goes on from where it is. */
export const keepLyricSec = () => setLyricSec(lyricSec())

/** Further apart, the song has jumped. */
const JUMP_SEC = 0.12
const PULL = 3
let counted = 0
let countedAt = 0

/** The song's position, even. Players tell it in steps of their sound buffer, at which flying lines would tremble: so
 *  it is counted, and drawn gently towards what the player says. */
export function songSec() {
  const el = _plAudioEl()
  const told = songTime()
  const now = pageSec()
  const passed = now - countedAt
  const expected = counted + passed * el.playbackRate
  const off = told - expected
  const runs = !el.paused && !el.seeking && el.readyState > HTMLMediaElement.HAVE_CURRENT_DATA
  counted = runs && Math.abs(off) < JUMP_SEC ? expected + off * Math.min(1, passed * PULL) : told
  countedAt = now
  return counted
}
