import { expect, test } from 'vitest'
import { tone } from '../../../test/tone'
import { playerAudio, startElement } from '../../audio/element'
import { _setVolume, startOutput } from '../../audio/output'
import { startStatus } from '../../core/status/status'
import { setItems } from '../../songs/list'
import { _plPlay } from '../play'
import { _zvSoundGuard } from './sound_guard'

test('a song that plays unheard is made audible; a volume of 0 is the user’s', async () => {
  startStatus()
  startElement()
  startOutput()
  setItems([{ name: 'A', file: tone('A', 20) }], -1)
  _plPlay(0)
  const el = playerAudio
  await expect.poll(() => el.currentTime).toBeGreaterThan(0)

  el.muted = true
  el.volume = 0
  _zvSoundGuard('play')
  await expect.poll(() => [el.muted, el.volume]).toEqual([false, 1])

  _setVolume(0, false)
  _zvSoundGuard('play')
  await expect.poll(() => document.getElementById('status')?.textContent).toContain('音量为 0%')
  expect(el.volume).toBe(0)
  _setVolume(1, false)
})
