/*
 * Gathers the start functions of the lyric features into one object and runs none of them itself.
 * Whoever holds the object decides when they run; what is settled here is the order of its keys.
 */
import { startAllList } from './all_list/all_list'
import { startApply } from './apply'
import { startAutoRecognise } from './auto_recognise'
import { startClips } from './clip/extract'
import { startLyricsSwitch } from './controls/lyrics_switch'
import { startSourceControl } from './controls/source'
import { startDeskLyric } from './desk_lyric'
import { startDragSeek } from './drag_seek/drag_seek'
import { startFly } from './fly'
import { startGlyphs } from './glyphs'
import { startLockMonitor } from './lock_monitor'
import { startHistory } from './history'
import { startLockSync } from './lock_sync'
import { startLocks } from './locks'
import { startLyricState } from './lyric_state'
import { startRecognise } from './recognise'
import { startVersions } from './versions/versions'
import { startVocalEnhance } from './vocal_enhance'

/**
 * Plain string keys are walked in the order they are written, so moving a line changes the order
 * for a caller that goes through the object.
 */
export const lyricsStarts = {
  startVocalEnhance,
  startLyricState,
  startLocks,
  startHistory,
  startApply,
  startVersions,
  startClips,
  startRecognise,
  startLockMonitor,
  startAutoRecognise, // after the locks: a song's stored lyric comes first
  startDeskLyric,
  startLockSync,
  startGlyphs,
  startFly,
  startDragSeek,
  startAllList,
  startLyricsSwitch,
  startSourceControl,
}
