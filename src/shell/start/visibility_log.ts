import { audioCtx } from '../../audio/context'
import { playerAudio } from '../../audio/element'
import { _specSrc, _spectrumOn } from '../../audio/spectrum_mode'
import { pageHidden, pageShown } from '../../core/page_life'
import { _runLog, _runLogMirror } from '../../core/runlog/runlog'

/** Phones end pages in the background: the log then has how things stood when this one went there. */
export function startVisibilityLog() {
  const note = () => {
    const { paused, currentTime, readyState } = playerAudio
    _runLog(
      'bg',
      `${document.visibilityState} pa=${paused ? 1 : 0} t=${currentTime.toFixed(1)} rs=${readyState} ` +
        `src=${_specSrc} spec=${_spectrumOn ? 1 : 0} ctx=${audioCtx?.state ?? '-'}`,
    )
    _runLogMirror()
  }
  pageHidden.on(note)
  pageShown.on(note)
}
