import { afterEach, expect, test } from 'vitest'
import { startElement } from '../audio/element'
import { layerOpen } from '../core/layers'
import { part } from '../core/markup'
import { _accSetToken } from '../core/server/account'
import { startApiBase } from '../core/server/api_base'
import { _plOnlineList, setOnlineList } from '../online/cloud_rows'
import { setLoadNotice } from '../online/load_notice'
import { _libStoreLoad, settleOfficial } from '../online/registry'
import { startAccountPanel } from '../shell/account/account'
import { _plCurKeys, setTab } from './list_state'
import { setPlayerPanel, startPanel } from './panel/panel'
import { _plRender, startRender } from './render'

const lines = () => [...document.querySelectorAll('#plList .pl-empty > p')].map((el) => el.textContent)
const buttons = () => [...document.querySelectorAll('#plList .pl-act')].map((el) => el.textContent)

const forgetLibraries = () => {
  localStorage.zv_libs_v1 = '{"libs":[]}'
  _libStoreLoad()
}

afterEach(() => {
  setTab('all')
  forgetLibraries()
  setOnlineList([])
})

test('an empty online tab says why, and what the loader said stays', () => {
  forgetLibraries()
  startApiBase()
  startElement()
  startRender()
  startPanel()
  setTab('online')
  setPlayerPanel(true)
  expect([lines()[0], buttons()]).toEqual(['🔒 云端曲库需要登录后使用', ['👤 去登录', '⚙ 连接我的曲库']])
  startAccountPanel()
  part('#plNeedLogin').click()
  expect(layerOpen('accFloat')).toBe(true)
  expect(part('#playerPanel').matches('.show')).toBe(false)

  setPlayerPanel(true)
  _accSetToken('t')
  _plRender()
  expect([lines()[0], buttons()]).toEqual(['📚 还没有已连接的曲库', ['⚙ 打开曲库设置']])
  settleOfficial('https://songs')
  _plRender()
  expect([lines()[0], buttons()]).toEqual(['官方云曲库还是空的', []])

  setLoadNotice({ text: '⚠️ 无法连接「家」', tip: '<img src=x>\n本地音乐不受影响。', way: 'retry' })
  _plRender()
  expect([lines(), buttons()]).toEqual([['⚠️ 无法连接「家」', '<img src=x>\n本地音乐不受影响。'], ['⟳ 重试']])

  setOnlineList([..._plOnlineList, { id: '1.mp3', name: 'a', size: 3, fkey: 'a|3' }])
  _plRender()
  expect([lines(), _plCurKeys]).toEqual([[], ['a|3']])
  setLoadNotice(null)
})
