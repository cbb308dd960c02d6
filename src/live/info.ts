import { features } from '../audio/features'
import { setText } from '../core/controls'
import { every } from '../core/every'
import { part } from '../core/markup'
import { inDesktopShell } from '../core/platform/platform'
import { setStatus } from '../core/status/status'
import { storedFlag, storeFlag } from '../core/store'
import { lyrics } from '../lyrics/lyric_state'
import { switchRow } from '../shell/settings/row'
import { currentItem } from '../songs/list'
import { onAir, onAirChanged } from './card'

// The line over a broadcast: song, artist, tempo.

declare global {
  interface Window {
    __zvLiveInfo?: { get(): boolean; set(on: boolean): boolean; paint(): void }
  }
}

const KEY = 'zv_live_info'
const PAINT_MS = 1000
/** Below it a reading is on its way to another. */
const BPM_LEAST = 60

const tempoText = (bpm: number) => (bpm >= BPM_LEAST ? `BPM ${Math.round(bpm)}` : '')

function paint() {
  if (!document.body.classList.contains('zv-live-stream')) return
  const { name, artist } = currentItem() ?? { name: lyrics.title, artist: lyrics.artist }
  setText(part('#loTitle'), name || 'QiravoDJ')
  setText(part('#loArtist'), artist || '')
  const tempo = part('#loBpm')
  setText(tempo, tempoText(features.bpm))
  tempo.hidden = !tempo.textContent
}

export function startLiveInfo() {
  if (!inDesktopShell) return
  const isOn = () => storedFlag(KEY, true)
  const set = (on: boolean) => {
    storeFlag(KEY, on)
    part('#liveOverlay').classList.toggle('on', on)
    return on
  }
  part('#liveOverlay').classList.toggle('on', isOn())
  const paintRow = switchRow('liveInfoRow', {
    on: isOn,
    flip(on) {
      set(on)
      setStatus(on ? '📺 直播信息条：开' : '📺 直播信息条：关')
    },
  })
  window.__zvLiveInfo = {
    get: isOn,
    set(on) {
      set(on)
      paintRow()
      return on
    },
    paint,
  }
  paint()
  onAirChanged.on(every(PAINT_MS, paint, () => onAir))
}
