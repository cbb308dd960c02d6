import { playerAudio } from '../audio/element'
import { features } from '../audio/features'
import { songTime } from '../playback/position'
import { type LockSegment, lyrics, timeLyrics } from './lyric_state'

// Which second of the lyric is heard, and what decides that.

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
  timeLyrics(sec, pageSec(), features.source === 'player' ? sec - songSec() : null)
}

/** What has timed the lyric until now is about to end: it goes on from where it is. */
const keepLyricSec = () => setLyricSec(lyricSec())

/** The user's own choice of a lyric, which no lock replaces until it has played out. It counts from `anchorTime` in
 *  the song, where the lyric stood at `anchorLyricSec`. */
type ManualOverride = {
  anchorTime: number
  anchorLyricSec: number
} & (
  | { kind: 'lock'; seg: LockSegment }
  /** `cid`: the chosen version, `LOOKUP` for a typed search. `applied`: its lyric has come. `before`: the choice that
   *  comes back when a typed search finds nothing. */
  | { kind: 'search'; cid: string; applied?: boolean; before?: ManualOverride | null }
)

/** `cid` of a typed search. */
export const LOOKUP = '__lookup__'

/** What times the lyric while the player is the source: the override, else the segment in force. */
export let _plManual: ManualOverride | null = null
export let _plLockActive: LockSegment | null = null

/** Lines that stay on screen go on from where they are. */
export function setManual(override: ManualOverride | null) {
  if (!override && _plManual) keepLyricSec()
  _plManual = override
}
/** Where a lyric begins that comes without a time of its own: where the shown one stands; without one, with the song. */
export const whereLyricStands = () => (lyrics.lines.length ? currentSongSec() : songSec())

/** A lyric that the user looked for goes on where the shown one stands, and no lock replaces it until it has played out. */
export function holdSearched(cid: string, before: ManualOverride | null = null) {
  if (features.source !== 'player') return
  const anchorLyricSec = whereLyricStands() - (lyrics.lines.length ? lyrics.userOffsetSec : 0)
  setManual({ kind: 'search', cid, anchorTime: songSec(), anchorLyricSec, before })
}
export function setLockActive(seg: LockSegment | null) {
  if (!seg && _plLockActive) keepLyricSec()
  _plLockActive = seg
}
/** The override, where it has a say: beside another source than the player there is none. */
export const manualNow = () => (features.source === 'player' ? _plManual : null)

/** Further apart, the song has jumped. */
const JUMP_SEC = 0.12
const PULL = 3
let counted = 0
let countedAt = 0

/** The song's position, even. Players tell it in steps of their sound buffer, at which flying lines would tremble: so
 *  it is counted, and drawn gently towards what the player says. */
export function songSec() {
  const el = playerAudio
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
