import { _plAudioEl } from '../../audio/element'
import { _bc } from '../../core/runlog/breadcrumbs'
import { setStatus } from '../../core/status/status'
import { _plIdx, _plKey, currentItem, type PlaylistItem } from '../../songs/list'
import { _plPlay } from '../play'

const START_MS = 6000
let timer = 0

/** Watches a stream that was just given to the player: one that neither plays nor fails is played again the ordinary
 *  way. Without arguments it only ends the watch, for every other source. */
export function _plSwWatch(item?: PlaylistItem, url = '') {
  clearTimeout(timer)
  if (!item || !url) return
  const key = _plKey(item)
  const source = new URL(url, location.href).href
  const from = _plAudioEl().currentTime
  timer = window.setTimeout(() => {
    const el = _plAudioEl()
    const now = currentItem()
    if (!now || _plKey(now) !== key || el.src !== source) return
    // At the end of a short song there is no future data, but there was sound.
    if (el.readyState >= HTMLMediaElement.HAVE_FUTURE_DATA || el.played.length) return
    _bc('swStream stall → fallback')
    now._swFail = true
    now._swStream = false
    setStatus('◌ 流化未起播，已切换常规播放…')
    _plPlay(_plIdx, { auto: true, at: from })
  }, START_MS)
}
