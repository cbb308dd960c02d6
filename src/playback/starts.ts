import { startAbLoop } from './ab_loop'
import { startAutoResume } from './auto_resume'
import { startAutoSkip } from './auto_skip'
import { startBackground } from './background'
import { startCrossfade } from './crossfade'
import { startElementEvents } from './element_events'
import { startErrors } from './errors'
import { startFades } from './fades'
import { startFailing } from './failing'
import { startListening } from './listening'
import { startMakeGood } from './make_good'
import { startMediaSession } from './media_session'
import { startNativeKeep } from './native_keep'
import { startFm } from './personal_fm'
import { startRate } from './rate'
import { startPlayerReport } from './report'
import { startRemoveSongs } from './remove_songs'
import { startResumePositions } from './resume_positions'
import { startSleep } from './sleep'
import { startSnapshot } from './snapshot'
import { startTagInTwo } from './sources/tag_in_two'
import { startStream } from './sources/worker'
import { _startupRestore } from './start_library'
import { startStatistics } from './statistics'
import { startTimer } from './timer'
import { startWakeLock } from './wake_lock'

export const playbackStarts = {
  _startupRestore, // the search for stored songs begins first: it ends when everything else has started
  startAutoResume, // before the last song is restored
  startStream,
  startTagInTwo,
  startMakeGood,
  startListening,
  startStatistics,
  startFades,
  startNativeKeep,
  startRate,
  startAbLoop,
  startElementEvents,
  startCrossfade,
  startSleep, // after the element's events: it hears of an end when the song has had its way
  startErrors,
  startFailing,
  startAutoSkip,
  startFm,
  startTimer,
  startResumePositions,
  startRemoveSongs,
  startMediaSession,
  startPlayerReport,
  startBackground,
  startWakeLock,
  startSnapshot, // last: it may play on at once
}
