import { expect, test } from 'vitest'
import { detect } from '../../platform/record'

// The platform is a constant of the modules: it must be known before they load.
window.ZV_PLATFORM = detect({
  userAgent: 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)',
  maxTouchPoints: 5,
})
const element = await import('../../audio/element')
const { startOutput } = await import('../../audio/output')
const { startVolumeBar } = await import('./volume_bar')

test('on an iPhone the mute button silences the song, whose volume only the phone can change', () => {
  element.startElement()
  startOutput()
  startVolumeBar()
  const mute = document.getElementById('ppVolIcon') as HTMLElement
  expect(document.getElementById('ppVol')?.hidden).toBe(true)
  mute.click()
  expect(element.playerAudio.muted).toBe(true)
  mute.click()
  expect(element.playerAudio.muted).toBe(false)
})
