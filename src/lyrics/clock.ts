import { playerAudio } from '../audio/element'
import { features } from '../audio/features'
import { songTime } from '../playback/position'
import { type LockSegment, lyrics, timeLyrics } from './lyric_state'

// Which second of the lyric is heard, and what decides that.

/** Seconds of the page's own clock. */
export const pageSec = () => performance.now() / 1000

/** Who rules the song's lyric: what one does to it is done to that one.
 *
 *  - A lock keeps it, also where its lyric shows outside of the locked stretch.
 *  - The user's choice holds for this play: until it has played out, no lock and nothing found by itself replaces it.
 *    `seg`: the lock that he plays from its top.
 *  - Nobody: whatever comes next takes the lyric's place. */
export type Ruler = { by: 'lock'; seg: LockSegment } | { by: 'user'; seg?: LockSegment } | null
export let ruler: Ruler = null

/** Lines that stay on screen go on from where they are. */
export function setRuler(next: Ruler) {
  if (ruler?.by === 'lock') setLyricSec(lyricSec())
  ruler = next
}

/** Beside another source than the player the user's choice has no say. */
export const userRules = () => features.source === 'player' && ruler?.by === 'user'

/** Which second of the lyric's own time is heard now. */
export function currentSongSec(): number {
  if (!lyrics.lines.length) return 0
  return lyricSec() + lyrics.userOffsetSec
}

function lyricSec() {
  if (ruler?.by === 'lock') return songSec() - ruler.seg.start + (ruler.seg.alignOffsetSec || 0)
  if (features.source === 'player' && lyrics.songOffsetSec !== null) return songSec() + lyrics.songOffsetSec
  return lyrics.audioOffsetSec + pageSec() - lyrics.wallTimeAtLyricSec
}

/** The lyric, without the user's correction, stands at this second now. Beside the player it belongs to the song:
 *  pauses, jumps and other speeds take it along. Beside other sound it runs on by itself. */
export function setLyricSec(sec: number) {
  timeLyrics(sec, pageSec(), features.source === 'player' ? sec - songSec() : null)
}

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
