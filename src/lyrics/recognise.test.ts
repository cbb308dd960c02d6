import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tone } from '../../test/tone'
import { playerAudio, startElement } from '../audio/element'
import { setSource } from '../audio/features'
import { _accSetToken } from '../core/server/account'
import { startApiBase } from '../core/server/api_base'
import { startStatus } from '../core/status/status'
import { _plPlay } from '../playback/play'
import { seekTo } from '../playback/position'
import { setItems } from '../songs/list'
import { currentSongSec, ruler, setRuler } from './clock'
import { lyrics, setLyrics } from './lyric_state'
import { cloudRecognize, cloudSearch } from './recognise'
import { _match, setMatch } from './versions/match'

const candidates = [
  { cid: '3', title: '别的', lrc: '[00:00]x' },
  { cid: '7', title: '晴天', artist: '林间', lrc: '[00:00]a\n[00:30]我在潮声里回信' },
]
const choice = { ok: true, type: 'choice', candidates, recommended_cid: 7, title: '晴天' }
let answer: (reply: unknown) => void
let sent: { audio: string; meta: { b: number; p: number } }

beforeEach(async () => {
  startApiBase()
  startStatus()
  startElement()
  setRuler(null)
  setLyrics({ lines: [], title: '', source: '', userOffsetSec: 0 })
  setMatch({ token: '', cands: [], selCid: null, songTitle: '', songArtist: '' })
  _accSetToken('t')
  // Many a name has a wrong ending.
  const songs = ['a.m4a', 'b.m4a'].map((name) => new File([tone('', 60)], name))
  setItems(songs.map((file) => ({ name: file.name, file, url: URL.createObjectURL(file) })))
  _plPlay(0, { at: 40 })
  setSource('player')
  await expect.poll(() => playerAudio.readyState).toBe(4)
  playerAudio.pause()
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, options) => {
    if (!/recognize|search/.test(String(url))) return new Response('{}')
    sent = JSON.parse(String(options?.body))
    const reply = await new Promise((resolve) => {
      answer = resolve
    })
    return new Response(typeof reply === 'string' ? reply : JSON.stringify(reply))
  })
})
afterEach(() => vi.restoreAllMocks())

const asked = () => expect.poll(() => answer).toBeDefined()
const status = () => document.getElementById('status')?.textContent
/** Starts a request, does something meanwhile, and answers it. */
async function answered(request: Promise<unknown>, reply: unknown, meanwhile = () => {}) {
  await asked()
  meanwhile()
  answer(reply)
  answer = undefined as never
  return request
}

test('a paused song is recognised, and its lyric goes with it', async () => {
  setRuler({ by: 'user' })
  const at = playerAudio.currentTime
  // The service knows an edition of the song that begins 5 s later.
  const reply = { ...choice, anchor: { songSecAtClick: at + 5, by: 'audd' } }
  expect(await answered(cloudRecognize(false), reply, () => seekTo(20))).toBe('choice')
  for (const sec of [sent.meta.p, sent.meta.b]) expect(sec).toBeCloseTo(at, 1)
  expect(atob(sent.audio).length).toBeCloseTo(15 * 16_000 + 44, -2)
  expect([lyrics.title, lyrics.source, _match.selCid, ruler]).toEqual(['晴天', 'audd', '7', null])
  expect(currentSongSec()).toBeCloseTo(25, 1)
  seekTo(50)
  expect(currentSongSec()).toBeCloseTo(55, 1)
})

test('an answer for a song that no longer plays changes nothing', async () => {
  expect(await answered(cloudRecognize(false), choice, () => _plPlay(1))).toBe('precheck')
  expect([lyrics.lines, _match.cands]).toEqual([[], []])
  playerAudio.pause()
})

test('a searched lyric stays, whatever is locked; another title only fills the list', async () => {
  expect(await answered(cloudSearch('晴天 (Live)'), choice)).toBe('choice')
  expect(ruler).toEqual({ by: 'user' })
  // It begins where the song is.
  expect([lyrics.source, currentSongSec()]).toEqual(['manual', expect.closeTo(playerAudio.currentTime, 1)])
  setRuler(null)
  setLyrics({ lines: [], title: '' })
  expect(await answered(cloudSearch('海'), choice)).toBe('choice')
  expect([lyrics.lines, _match.cands.length, ruler]).toEqual([[], 2, null])
  // Nothing is picked yet: the recommended one comes first.
  expect([_match.selCid, _match.cands.find(({ recommended }) => recommended)?.cid]).toEqual([null, '7'])
  expect(status()).toContain('找到 2 个候选，但与「海」歌名不吻合（推荐为「晴天」）')
  // A line of its words finds a song too.
  await answered(cloudSearch('在潮声里，回信'), choice)
  expect(lyrics.title).toBe('晴天')
})

test.each([
  ['error', { ok: false, error: '忙' }, '⚠ 忙'],
  ['error', 'no JSON', '⚠ 网络错误: '],
  ['failed', { ok: true, type: 'failed', msg: '没听出来' }, '⚠ 没听出来'],
  ['unverified', { ok: true, type: 'unverified', msg: '不确定' }, '🛡 不确定'],
  ['failed', { ...choice, candidates: [] }, '⚠ 没有找到歌词'],
])('the outcome "%s" is told', async (outcome, reply, text) => {
  expect(await answered(cloudSearch('晴天'), reply)).toBe(outcome)
  expect(status()).toContain(text)
})
