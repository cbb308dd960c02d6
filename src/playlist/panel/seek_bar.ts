import { onPlayer } from '../../audio/element'
import { setText } from '../../core/controls'
import { part } from '../../core/markup'
import { isHeld, letGo } from '../../core/slide'
import { _plFmt } from '../../core/text'
import { seekTo, shownLength, songLength, songTime } from '../../playback/position'
import { listChanged, songChanging, songSeeked } from '../../songs/events'

/** Values of the slider from its beginning to its end. */
const STEPS = 1000
const slider = () => part<HTMLInputElement>('#ppSeek')

export function startSeekBar() {
  slider().oninput = fill
  slider().onchange = _plSeekChange
  for (const type of ['timeupdate', 'seeking', 'loadedmetadata', 'emptied'] as const)
    onPlayer(type, showProgress)
  // A song that was only laid ready has a place too.
  songSeeked.on(showProgress)
  songChanging.on(() => letGo(slider())) // it was meant for the old one
  listChanged.on(showProgress)
}

function showProgress() {
  const [at, length] = [songTime(), songLength()]
  setText(part('#ppCur'), _plFmt(at))
  setText(part('#ppDur'), _plFmt(shownLength()))
  if (isHeld(slider())) return
  slider().value = String(length ? Math.round((at / length) * STEPS) : 0)
  fill()
}

function fill() {
  const share = Number(slider().value) / STEPS
  slider().style.setProperty('--p', String(share * 100))
  const text = `${_plFmt(share * songLength())} / ${_plFmt(shownLength())}`
  if (slider().ariaValueText !== text) slider().ariaValueText = text
}

function _plSeekChange() {
  const length = songLength()
  if (length) seekTo((Number(slider().value) / STEPS) * length)
  else showProgress()
}
