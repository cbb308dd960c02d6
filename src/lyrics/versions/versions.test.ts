/*
 * Checks the version list in a real page: a match is put in directly, then the entries, the hidden
 * flags and the lyric on screen are read back. Before each test the song, the source and the lyric
 * are set anew, because they decide which version counts as chosen.
 */
import { beforeEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { LyricCandidate } from '../../../protocol/recognition'
import { startElement } from '../../audio/element'
import { setSource } from '../../audio/features'
import { startStatus } from '../../core/status/status'
import { setItems } from '../../songs/list'
import { setRuler } from '../clock'
import { lyrics, setLyrics } from '../lyric_state'
import { setMatch } from './match'
import { startVersions } from './versions'

const version = (cid: string, more: Partial<LyricCandidate> = {}): LyricCandidate => ({
  cid,
  title: `版本${cid}`,
  artist: '',
  source: 'lrclib',
  duration: 0,
  recommended: false,
  lrc: `[0:0]${cid}`,
  ...more,
})
/**
 * With an empty token and an `lrc` in the candidate, a pick is applied on the spot and needs no
 * link.
 */
const offer = (cands: LyricCandidate[], selCid: string | null = null) =>
  setMatch({ token: '', cands, selCid, songTitle: '歌', songArtist: '' })
const el = (id: string) => document.getElementById(id) as HTMLElement
const entries = () => [...document.querySelectorAll('.version-item')].map((item) => item.textContent)

beforeEach(() => {
  startStatus()
  startElement()
  startVersions()
  setItems([{ name: 'a', size: 1 }], 0)
  setSource('player')
  setRuler(null)
  setLyrics({ lines: [], title: '' })
})

test('the list tells what each version is', () => {
  offer([
    version('1', { title: '一'.repeat(22), source: 'netease', duration: 245, recommended: true }),
    version('2', { title: '<b>', artist: '二'.repeat(20), duration: 59.6 }),
  ])
  // A name of exactly 22 characters stays whole. The second has 6 + 20 = 26, so 21 of them (6 and
  // 15) remain before the ellipsis. 59.6 seconds show as 1:00.
  expect(entries()).toEqual([
    `1. ${'一'.repeat(22)} [网易云 4:05 推荐]`,
    `2. <b> - ${'二'.repeat(15)}… [LRCLib 1:00]`,
  ])
  expect([el('versionRow').hidden, el('matchVersionBtn').hidden]).toEqual([false, false])
  offer([])
  expect([el('versionRow').hidden, el('matchVersionBtn').hidden]).toEqual([true, true])
})

test('keys choose a version, the button takes the next one, and clearing forgets them', async () => {
  offer([version('1'), version('2'), version('3')], '1')
  // A hidden element cannot take focus, and without focus in the list the keys would not reach its
  // handler.
  el('versionRow').closest('.panel')?.classList.add('show')
  el('versionRow').closest('.folded')?.classList.remove('folded')
  el('versionToggle').click()
  await userEvent.keyboard('{End}{ArrowUp}{Enter}')
  expect([lyrics.title, el('versionLabel').textContent, el('versionDropdown').hidden]).toEqual([
    '版本2',
    '2. 版本2 [LRCLib]',
    true,
  ])
  // From version 2 the first click leads to 3, and the second wraps round: (2 + 1) % 3 = 0,
  // version 1.
  el('matchVersionBtn').click()
  el('matchVersionBtn').click()
  expect(lyrics.title).toBe('版本1')
  el('clearLrcBtn').click()
  expect([lyrics.title, lyrics.lines, entries(), el('versionDropdown').hidden]).toEqual(['', [], [], true])
})
