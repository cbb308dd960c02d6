import { _setVolume, _zvVolume, volumeChanged } from '../../audio/output'
import { setText } from '../../core/controls'
import { clamp } from '../../core/text'

const AUDIBLE = 0.001

/** The volume row of the player's panel: the slider `ppVol`, its value `ppVolVal`, the mute button `ppVolIcon`. */
export function startVolumeBar() {
  const slider = document.getElementById('ppVol') as HTMLInputElement | null
  if (!slider) return
  const value = document.getElementById('ppVolVal')
  const mute = document.getElementById('ppVolIcon')
  /** What the mute button brings back. */
  let audible = _zvVolume || 1

  const set = (volume: number) => {
    _setVolume(volume, true)
    if (_zvVolume > AUDIBLE) audible = _zvVolume
  }
  const paint = () => {
    const percent = Math.round(_zvVolume * 100)
    if (Math.round(slider.valueAsNumber) !== percent) slider.value = String(percent)
    slider.style.setProperty('--p', String(percent))
    setText(value, `${percent}%`)
    mute?.classList.toggle('muted', _zvVolume <= AUDIBLE)
    mute?.setAttribute('aria-pressed', String(_zvVolume <= AUDIBLE))
  }

  slider.addEventListener('input', () => set(slider.valueAsNumber / 100))
  mute?.addEventListener('click', () => {
    if (_zvVolume > AUDIBLE) {
      audible = _zvVolume
      set(0)
    } else set(audible)
  })
  slider.addEventListener(
    'wheel',
    (e) => {
      if (e.ctrlKey) return // zooms the page
      e.preventDefault()
      const step = e.shiftKey ? 10 : 2
      // With Shift, browsers report the same turn as a horizontal one.
      const turn = e.deltaY || (e.shiftKey ? e.deltaX : 0)
      set(clamp(Math.round(slider.valueAsNumber) + (turn < 0 ? step : -step), 0, 100) / 100)
    },
    { passive: false },
  )
  volumeChanged.on(paint)
  paint()
}
