import { expect, onTestFinished, test, vi } from 'vitest'
import { type RealtimeChain, setChain } from './chain'
import { audioCtx, ensureAudioCtx } from './context'
import { playerAudio, startElement } from './element'
import { startStandby } from './standby'

test('the audio context stops while nothing sounds, and runs again with a song that needs it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => {
    vi.useRealTimers()
    setChain(null)
  })
  startElement()
  startStandby()
  const ctx = ensureAudioCtx()
  const state = () => expect.poll(() => audioCtx?.state)
  await state().toBe('running')
  const paused = vi.spyOn(playerAudio, 'paused', 'get').mockReturnValue(false)
  playerAudio.dispatchEvent(new Event('play'))
  vi.advanceTimersByTime(60_000)
  await state().toBe('running')
  paused.mockReturnValue(true)
  playerAudio.dispatchEvent(new Event('pause'))
  vi.advanceTimersByTime(60_000)
  await state().toBe('suspended')
  setChain({ ctx } as RealtimeChain)
  playerAudio.dispatchEvent(new Event('play'))
  await state().toBe('running')
  // The computer has slept in the middle of the song.
  paused.mockReturnValue(false)
  await ctx.suspend()
  await state().toBe('running')
})
