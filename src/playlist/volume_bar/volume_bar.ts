import { _setVolume, _zvVolume, isMuted, toggleMute, volumeChanged, volumeWorks } from '../../audio/output'
import { setText } from '../../core/controls'

/** The volume row of the player's panel: the slider `ppVol`, its value `ppVolVal`, the mute button `ppVolIcon`. */
export function startVolumeBar() {
  const slider = document.getElementById('ppVol') as HTMLInputElement | null
  if (!slider) return
  const value = document.getElementById('ppVolVal')
  const mute = document.getElementById('ppVolIcon')
  const paint = () => {
    slider.hidden = !volumeWorks()
    if (value) value.hidden = slider.hidden
    const percent = Math.round(_zvVolume * 100)
    if (Math.round(slider.valueAsNumber) !== percent) slider.value = String(percent)
    slider.style.setProperty('--p', String(percent))
    setText(value, `${percent}%`)
    mute?.classList.toggle('muted', isMuted())
    mute?.setAttribute('aria-pressed', String(isMuted()))
  }

  slider.addEventListener('input', () => _setVolume(slider.valueAsNumber / 100, true))
  mute?.addEventListener('click', toggleMute)
  slider.addEventListener(
    'wheel',
    (e) => {
      if (e.ctrlKey) return // zooms the page
      e.preventDefault()
      const step = e.shiftKey ? 10 : 2
      // With Shift, browsers report the same turn as a horizontal one.
      const turn = e.deltaY || (e.shiftKey ? e.deltaX : 0)
      _setVolume((Math.round(slider.valueAsNumber) + (turn < 0 ? step : -step)) / 100, true)
    },
    { passive: false },
  )
  volumeChanged.on(paint)
  paint()
}
