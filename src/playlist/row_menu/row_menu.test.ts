import { beforeEach, expect, test, vi } from 'vitest'
import { tone } from '../../../test/tone'
import { playerAudio, startElement } from '../../audio/element'
import { part } from '../../core/markup'
import { startStatus } from '../../core/status/status'
import { setOnlineList } from '../../online/cloud_rows'
import { _plPause, isPlaying } from '../../playback/fades'
import { _plPlay } from '../../playback/play'
import { songTime } from '../../playback/position'
import { listChanged } from '../../songs/events'
import { _plIsLiked } from '../../songs/favourites'
import { setItems } from '../../songs/list'
import { markDownload, noteCached } from '../../storage/download_state'
import { setPlayerPanel } from '../panel/panel'
import { listRows, startRender } from '../render'
import { tapRow } from '../row_tap'
import { setSelMode } from '../selection'
import { showTab, startTabs } from '../tabs/tabs'
import type { ViewRow } from '../views'
import { startRowMenu } from './row_menu'

const song = { name: '一二三四五六七八九十一二三四五六七八九🎵', size: 1 }
const menu = () => part('#plCtx')
const labels = () =>
  [...menu().querySelectorAll<HTMLButtonElement>('.pl-ctx-item:not([hidden])')].map(
    ({ textContent, disabled }) => `${textContent?.trim()}${disabled ? ' –' : ''}`,
  )
const open = (clientX = 100, clientY = 100) =>
  part('.pl-item').dispatchEvent(
    new MouseEvent('contextmenu', { clientX, clientY, bubbles: true, cancelable: true }),
  )
const choose = (text: string) =>
  [...menu().querySelectorAll<HTMLElement>('.pl-ctx-item')]
    .find((el) => el.textContent?.includes(text))
    ?.click()
const press = (key: string) =>
  document.activeElement?.dispatchEvent(
    new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
  )

beforeEach(() => {
  startStatus()
  startElement()
  startRender()
  startTabs()
  startRowMenu()
  setItems([song], -1)
  setSelMode(false)
  setPlayerPanel(true)
  showTab('all')
})

test('the menu of an own song, by keyboard, and within the window', async () => {
  const written = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  open(innerWidth - 3, innerHeight - 3)
  expect(labels()).toEqual(['播放', '加入我喜欢的', '详情', '复制歌名', '从列表删除'])
  menu().style.transition = 'none'
  const { right, bottom } = menu().getBoundingClientRect()
  expect([Math.round(right), Math.round(bottom)]).toEqual([innerWidth - 8, innerHeight - 3])
  press('ArrowUp')
  expect(document.activeElement?.textContent).toContain('从列表删除')
  press('Tab')
  press('ArrowDown')
  ;(document.activeElement as HTMLElement).click()
  expect([_plIsLiked(song), part('#status').textContent]).toEqual([true, '♥ 已加入我喜欢的'])
  open()
  expect(labels()[1]).toBe('取消喜欢')
  choose('取消喜欢')
  open()
  choose('复制歌名')
  expect(written).toHaveBeenCalledWith(song.name)
  await expect
    .poll(() => part('#status').textContent)
    .toBe('📋 已复制歌名：一二三四五六七八九十一二三四五六七八…')
  open()
  press('Escape')
  expect([menu().matches('.on'), !!document.querySelector('.ctx-on')]).toEqual([false, false])
  setSelMode(true)
  expect([open(), menu().matches('.on')]).toEqual([false, false])
})

test('to play the song that plays changes nothing, nor does a second click; a paused one goes on', async () => {
  const file = tone('x', 9)
  setItems([{ name: 'x', file, size: file.size }], -1)
  listChanged()
  _plPlay(0)
  await expect.poll(songTime).toBeGreaterThan(0.3)
  open()
  choose('播放')
  tapRow(part('.pl-item'), listRows.rows()[0] as ViewRow, 2)
  expect(isPlaying()).toBe(true)
  _plPause()
  await expect.poll(() => playerAudio.paused).toBe(true)
  open()
  choose('播放')
  await expect.poll(() => playerAudio.paused).toBe(false)
})

test("a library's song is downloaded, or its copy deleted", () => {
  const key = 'row|1048576'
  setOnlineList([{ id: 'r', name: 'row', size: 1024 ** 2, fkey: key }])
  showTab('online')
  const offered = () => {
    listChanged()
    open()
    return labels().at(-1)
  }
  expect(offered()).toBe('下载到本机')
  markDownload(key, { progress: 0.5 })
  expect(offered()).toBe('正在下载… –')
  markDownload(key, { progress: undefined })
  noteCached(key, { status: 'full' })
  expect(offered()).toMatch(/^删除本机缓存/)
  noteCached(key, null)
  setOnlineList([])
})
