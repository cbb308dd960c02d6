import { onPlayer } from '../../audio/element'
import { setText } from '../../core/controls'
import { part } from '../../core/markup'
import { _plFmt } from '../../core/text'
import { seekTo, songLength, songTime } from '../../playback/position'
import { listChanged, songSeeked } from '../../songs/events'

/** Values of the slider from its beginning to its end. */
const STEPS = 1000
const slider = () => part<HTMLInputElement>('#ppSeek')

/** The user moves the slider. It keeps the focus afterwards, so that says nothing. */
let dragging = false

export function startSeekBar() {
  slider().oninput = () => {
    dragging = true
    fill()
  }
  slider().onchange = _plSeekChange
  for (const type of ['timeupdate', 'seeking', 'loadedmetadata', 'emptied'] as const)
    onPlayer(type, showProgress)
  // A song that was only laid ready has a place too.
  songSeeked.on(showProgress)
  listChanged.on(showProgress)
}

function showProgress() {
  const [at, length] = [songTime(), songLength()]
  setText(part('#ppCur'), _plFmt(at))
  setText(part('#ppDur'), _plFmt(length))
  if (dragging) return
  slider().value = String(length ? Math.round((at / length) * STEPS) : 0)
  fill()
}

function fill() {
  const share = Number(slider().value) / STEPS
  slider().style.setProperty('--p', String(share * 100))
  const length = songLength()
  const text = `${_plFmt(share * length)} / ${_plFmt(length)}`
  if (slider().ariaValueText !== text) slider().ariaValueText = text
}

function _plSeekChange() {
  dragging = false
  const length = songLength()
  if (length) seekTo((Number(slider().value) / STEPS) * length)
  else showProgress()
}
