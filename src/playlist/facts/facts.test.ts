import { beforeEach, expect, test, vi } from 'vitest'
import { tone } from '../../../test/tone'
import { playerAudio, startElement } from '../../audio/element'
import { openDatabase } from '../../core/db/db'
import { part } from '../../core/markup'
import { startStatus } from '../../core/status/status'
import { setOnlineList } from '../../online/cloud_rows'
import { _plPlay } from '../../playback/play'
import { _plKey } from '../../songs/key'
import { setItems } from '../../songs/list'
import { __zvTagDel, _zvTitle } from '../../songs/tags'
import { __zvDur } from '../../storage/durations'
import { setPlayerPanel, startPanel } from '../panel/panel'
import { startPlayingRow } from '../playing_row'
import { startRender } from '../render'
import { _zvSongInfo } from '../song_info/song_info'
import { factsDialog } from './facts'
import { _zvLibStats, _zvLibStatsText } from './library_stats'
import { _zvStorageStats, _zvStorageText } from './storage_stats'

const facts = () =>
  [...document.querySelectorAll('.fact')].map((el) => [...el.children].map((one) => one.textContent).join(''))
const buttons = () => [...document.querySelectorAll<HTMLElement>('.ask-row .btn')]
const press = (text: string) =>
  buttons()
    .find((el) => el.textContent === text)
    ?.click()

beforeEach(async () => {
  startStatus()
  startElement()
  await openDatabase()
})

test("a song's facts, and its tags in the user's own words", async () => {
  const song = { name: '周末 - 晴空', size: 5, ext: 'mp3' }
  const key = _plKey(song)
  setItems([{ name: 'other', size: 1 }, song], 0)
  _zvSongInfo(song)
  expect(facts().slice(0, 4)).toEqual(['歌名：晴空', '歌手：周末', '专辑：—', '文件：周末 - 晴空.mp3'])
  await expect.poll(() => facts()[4]).toBe('时长：—')
  press('✎ 编辑标签')
  const fields = [...document.querySelectorAll<HTMLInputElement>('.ask input')]
  expect(fields.map(({ value }) => value)).toEqual(['周末 - 晴空', '', ''])
  for (const field of fields) field.value = ' '
  press('保存并应用')
  expect(part('#status').textContent).toBe('⚠ 至少填一项')
  ;(fields[0] as HTMLInputElement).value = '新'
  press('保存并应用')
  expect([_zvTitle(song), part('#status').textContent]).toEqual(['新', '✎ 标签已保存：新'])

  __zvTagDel(key)
  _zvSongInfo({ id: 'r', name: 'row', size: 1, fkey: 'row|1' })
  expect([facts()[4], facts()[5], buttons().length]).toEqual(['时长：—', '来源：云端曲库', 1])
  const copy = { name: '晴空', size: 5, oid: 'o1', file: new File(['12345'], '%E6%99%B4%E7%A9%BA%7C5') }
  _zvSongInfo(copy)
  expect([facts()[3], facts()[5]]).toEqual(['文件：晴空', '来源：本机缓存'])
})

test("a song's length is the same in every place, before, while and after it plays", async () => {
  startRender()
  startPanel()
  startPlayingRow()
  const file = tone('a', 60.46)
  const song = { name: 'a', size: file.size, file }
  __zvDur.put(_plKey(song), 60.46)
  setItems([song], -1)
  setPlayerPanel(true)
  const row = () => part('.pl-size').textContent
  expect(row()).toBe('1:01')
  _plPlay(0)
  await expect.poll(row).toMatch(/^−.* \/ 1:01$/)
  await expect.poll(() => part('#ppDur').textContent).toBe('1:01')
  _zvSongInfo()
  expect(facts()[4]).toBe('时长：1:01')
  playerAudio.pause()
  await expect.poll(row).toBe('1:01')
})

test('the collection is counted, and its duplicates', () => {
  setItems([], -1)
  expect(_zvLibStatsText()).toMatch('曲库还是空的')
  const of = (name: string, size: number, n: number) => Array.from({ length: n }, () => ({ name, size }))
  setItems([...of('a', 1000, 3), ...of('b', 2000, 2)], -1)
  setOnlineList(['a', 'c', 'd'].map((name) => ({ id: name, name, size: 1000, fkey: `${name}|1000` })))
  expect(_zvLibStats()).toMatchObject({ total: 7, local: 5, cloud: 2, cloudCached: 1, bytes: 7000, dup: 3 })
  setOnlineList([])
})

test('the text of a dialog stays word for word, however it is laid out', () => {
  const none = { opfN: 0, opfB: 0, covN: 0, covB: 0, lsB: 0 }
  for (const text of [
    _zvStorageText({ ...none, usage: 9, quota: 3 }),
    _zvStorageText({ ...none, usage: 9, quota: 0 }),
    _zvLibStatsText(),
    '⏱ 今日 3 小时 5 分 · 累计 9 小时\n🔥 连续收听 2 天\n\n📆 本月\n本月 · 共 2 次\n  1. مرحبا — 周末 · 2 次\n',
  ])
    expect(factsDialog('🗂 存储管理', text)?.textContent?.replace(/ · /g, '')).toBe(
      text.replace(/\n| · /g, ''),
    )
  expect(facts()).toEqual(['🔥 连续收听 2 天', '本月共 2 次', '  1. مرحبا — 周末2 次'])
  expect(_zvStorageText({ ...none, usage: 9, quota: 3 })).toMatch('（100%）')
})

test('over plain HTTP, too, it is told how much the songs take', async () => {
  vi.spyOn(navigator, 'storage', 'get').mockReturnValue(undefined as never)
  const [here, there] = [
    { name: 'a', size: 2048, idbKey: 'a|2048' },
    { name: 'b', size: 5, oid: '1' },
  ]
  setItems([here, there], -1)
  expect(_zvStorageText(await _zvStorageStats())).toMatch('歌曲离线缓存：1 首 · 2K')
})
