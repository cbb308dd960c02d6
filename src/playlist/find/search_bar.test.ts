import { beforeEach, expect, test } from 'vitest'
import { startElement } from '../../audio/element'
import { part } from '../../core/markup'
import { startStatus } from '../../core/status/status'
import { setOnlineList } from '../../online/cloud_rows'
import { _plSrcKeys } from '../../playback/transport'
import { currentItem, setItems } from '../../songs/list'
import { startListKeys } from '../list_keys'
import { _plQueryRaw, setQuery } from '../list_state'
import { setPlayerPanel } from '../panel/panel'
import { startRender } from '../render'
import { showTab, startTabs } from '../tabs/tabs'
import { startSearchBar } from './search_bar'

const input = () => part<HTMLInputElement>('#plSearchInput')
const list = () => part('#plSearchHist')
const press = (key: string, init: KeyboardEventInit = {}) =>
  input().dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...init }))
const type = (text: string) => {
  input().value = text
  input().dispatchEvent(new InputEvent('input', { bubbles: true }))
}
const choices = () => [...list().querySelectorAll('.psh-name, .psh-q')].map((el) => el.textContent)
const names = () => [...document.querySelectorAll('.pl-name')].map((el) => el.textContent)

beforeEach(() => {
  localStorage.removeItem('zv_search_hist')
  startStatus()
  startElement()
  startRender()
  startListKeys()
  startTabs()
  startSearchBar()
  const songs = [
    ['云海列车', '白昼'],
    ['海', '河灯'],
    ['海风', '河灯'],
    ['夜渡船', '海岛'],
  ]
  setItems(
    songs.map(([name = '', artist], i) => ({
      name,
      artist,
      size: 1,
      oid: 'x',
      lib: i === 1 ? 'official' : '',
    })),
    -1,
  )
  setPlayerPanel(true)
  input().focus()
})

test('the list follows the letters after a moment; what is composed waits', async () => {
  type('yehang')
  type('yedu')
  expect(choices()).toEqual(['夜渡船'])
  expect(_plQueryRaw).toBe('')
  await expect.poll(names).toEqual(['夜渡船'])
  expect(part('#plSearchCount').textContent).toBe('1 首')
  input().dispatchEvent(new CompositionEvent('compositionstart'))
  type('h')
  press('Enter', { isComposing: true })
  expect([_plQueryRaw, choices()]).toEqual(['yedu', ['夜渡船']])
  input().value = '海'
  input().dispatchEvent(new CompositionEvent('compositionend'))
  expect(_plQueryRaw).toBe('海')
})

test('suggestions begin with the text itself and are chosen by keyboard; searches are kept', () => {
  type('海')
  expect(choices()).toEqual(['海', '海风', '云海列车', '夜渡船', '海岛'])
  press('ArrowUp')
  press('Enter')
  expect([input().value, names(), list().hidden]).toEqual(['海岛', ['夜渡船'], true])
  type('')
  for (const text of ['a', 'b', '海岛']) {
    input().value = text
    press('Enter')
  }
  press('Escape')
  expect([_plQueryRaw, part('#plSearchPlay').hidden]).toEqual(['', true])
  type('')
  expect(choices()).toEqual(['海岛', 'b', 'a'])
  part('.psh-del', list()).click()
  expect(choices()).toEqual(['b', 'a'])
  part('.psh-q', list()).click()
  expect(_plQueryRaw).toBe('b')
  // The empty list's own way out empties the field too.
  setQuery('')
  expect(input().value).toBe('')
})

test('all results play in the order shown, from the first that can start; closing the panel ends the search', () => {
  type('河灯')
  press('Enter')
  part('#plSearchPlay').click()
  expect([_plSrcKeys, currentItem()?.name]).toEqual([['海|1', '海风|1'], '海风'])
  setPlayerPanel(false)
  expect([_plQueryRaw, input().value, window.__zvSearchHist.list]).toEqual(['', '', ['河灯']])
})

test('one song that was found is followed by the others of its library, also when that lists it twice', () => {
  const songs = ['河', '海', '海'].map((name, i) => ({ id: `${i}`, name, size: 1, fkey: `${name}|1` }))
  setOnlineList(songs)
  showTab('online')
  type('海')
  press('Enter')
  part('#plSearchPlay').click()
  expect(_plSrcKeys).toEqual(songs.map(({ fkey }) => fkey))
})
