import { event } from '../core/events'
import { _CAR_MODE, _isAndroid, _LITE_MODE, _TV_MODE, isComputer } from '../core/platform/platform'
import { store, stored, storedFlag, storeFlag } from '../core/store'
import { currentItem } from '../songs/list'
import { hearsOther } from './features'

// What the user has chosen about the spectrum. It lies with the sound, because the choice decides which way the song
// takes to the speakers: the player asks here, the spectrum and the picture too.

/** "decode" reads stored tables while the song plays natively (but see `throughGraph`), also in the background. "rt"
 *  measures what sounds. */
type SpecSrc = 'decode' | 'rt'

/** The wave is drawn. */
export let _spectrumOn = false
/** The user switched the wave off; the player then leaves it off. */
export let _autoSpecClosed = false
export let _specSrc: SpecSrc = 'decode'
/** The wave was switched on while the source was "rt". */
export let _plRealTimeLabel = false

/** The wave was switched on or off, or the source is another one. */
export const spectrumModeChanged = event('spectrumModeChanged')

const ON = 'zv_spectrum_on'
const CLOSED = 'zv_spectrum_auto_closed'
const SRC = 'zv_spec_src'
const TV_DEFAULTS_SET = 'zv_tv_lite_v1'

export function setSpectrumOn(on: boolean) {
  _spectrumOn = on
  storeFlag(ON, on)
  spectrumModeChanged()
}
export function setAutoSpecClosed(closed: boolean) {
  _autoSpecClosed = closed
  storeFlag(CLOSED, closed)
}
/** A restored snapshot passes `save` false: it is no choice of the user's. */
export function setSpecSrc(src: SpecSrc, save = true) {
  _specSrc = src
  if (save) store(SRC, src)
  spectrumModeChanged()
}
export function setRealTimeLabel(on: boolean) {
  _plRealTimeLabel = on
}

/** The song goes through the audio graph. On computers it always does: a hidden page sounds on there, and only the graph
 *  fades without clicks. */
export const throughGraph = () => isComputer || _specSrc === 'rt'

/** The song that the picture follows. */
export const songDrawn = () => (hearsOther() ? undefined : currentItem())

/** Songs that no library knows have no table, so with "decode" there is nothing to draw for them. */
export const _specLocalLocked = (item = songDrawn()) => _specSrc === 'decode' && !!item && !item.oid

export function startSpectrumMode() {
  const firstOnTv = _TV_MODE && stored(TV_DEFAULTS_SET) !== '1'
  if (firstOnTv) store(TV_DEFAULTS_SET, '1')
  if (firstOnTv || _LITE_MODE) {
    setSpectrumOn(false)
    setAutoSpecClosed(true)
  }
  _spectrumOn = !_LITE_MODE && storedFlag(ON)
  // A television whose storage is blocked counts as one that never chose.
  _autoSpecClosed = _LITE_MODE || storedFlag(CLOSED, _TV_MODE)

  const src = stored(SRC)
  _specSrc = src === 'rt' || src === 'decode' ? src : _isAndroid || isComputer ? 'rt' : 'decode'
  if (_CAR_MODE) _specSrc = 'rt'
}
