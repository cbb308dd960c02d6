import { beforeEach, expect, test } from 'vitest'
import { startElement } from '../audio/element'
import { part } from '../core/markup'
import { startStatus } from '../core/status/status'
import { setSrcKeys } from '../playback/transport'
import { listChanged } from '../songs/events'
import { _plToggleLike, setRecent } from '../songs/favourites'
import { _plIdx, _plItems, setItems, setPlayMode } from '../songs/list'
import { startListKeys } from './list_keys'
import { _plCurKeys, listEl, setQuery } from './list_state'
import { setPlayerPanel } from './panel/panel'
import { startRender } from './render'
import { _plSelAllToggle, _plSelected, _plSelMode, setSelMode } from './selection'
import { showTab, startTabs } from './tabs/tabs'

const rows = () => [...document.querySelectorAll<HTMLElement>('.pl-item')]
const names = () => rows().map((el) => part('.pl-name', el).textContent)
const row = (name: string) => rows().find((el) => part('.pl-name', el).textContent === name)
const rowHeight = () => (rows()[0] as HTMLElement).offsetHeight
const songs = (n: number) =>
  Array.from({ length: n }, (_, i) => ({ name: `s${String(i).padStart(4, '0')}`, size: 1, oid: 's' }))
const inSight = (el: HTMLElement) => {
  const [r, list] = [el.getBoundingClientRect(), listEl().getBoundingClientRect()]
  return r.top >= list.top - 1 && r.bottom <= list.bottom + 1
}
const press = (key: string, el = document.activeElement as HTMLElement) =>
  el.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))

beforeEach(() => {
  startStatus()
  startElement()
  startRender()
  startListKeys()
  startTabs()
  setItems(songs(3000), -1)
  showTab('all')
  setPlayerPanel(true)
})

test('of a long list only what is in sight is in the page, wherever it is scrolled to', async () => {
  expect(rows().length).toBeLessThan(60)
  listEl().scrollTop = rowHeight() * 1500
  await expect.poll(() => row('s1500')).toBeDefined()
  expect([inSight(row('s1500') as HTMLElement), rows().length < 70]).toEqual([true, true])
  expect(_plCurKeys).toHaveLength(3000)
  setItems(songs(40))
  listChanged()
  expect(rows()).toHaveLength(40)
  setItems(songs(3000))
  listChanged()
  listEl().scrollTop = rowHeight() * 1500
  await expect.poll(() => row('s1500')).toBeDefined()
  setQuery('s0007')
  expect(inSight(row('s0007') as HTMLElement)).toBe(true)
  setQuery('')
})

test('each tab is left and found at its place, and redraws keep place and focus', async () => {
  const place = rowHeight() * 485
  listEl().scrollTop = place
  await expect.poll(() => row('s0490')).toBeDefined()
  row('s0490')?.focus({ preventScroll: true })
  const focused = document.activeElement
  listChanged()
  listChanged()
  expect([listEl().scrollTop, document.activeElement === focused]).toEqual([place, true])
  setItems(_plItems.map((item, i) => (i === 490 ? { name: 's0490 new', size: 1 } : item)))
  listChanged()
  expect(document.activeElement).toBe(row('s0490 new'))
  showTab('liked')
  expect(names()).toEqual([])
  showTab('all')
  expect([listEl().scrollTop, !!row('s0485')]).toEqual([place, true])
  // A song comes above: the next tap would hit its neighbour.
  setItems([{ name: 'new', size: 1 }, ..._plItems])
  listChanged()
  expect([listEl().scrollTop, inSight(row('s0485') as HTMLElement)]).toEqual([place + rowHeight(), true])
})

test('the list stays at its song when its rows get another height', async () => {
  listEl().scrollTop = rowHeight() * 1500
  await expect.poll(() => row('s1500')).toBeDefined()
  document.documentElement.style.setProperty('--row', '70px')
  listEl().style.bottom = '9px' // as on a screen that turns
  await expect.poll(() => [rowHeight(), listEl().scrollTop]).toEqual([70, 70 * 1500])
  expect(inSight(row('s1500') as HTMLElement)).toBe(true)
  document.documentElement.style.removeProperty('--row')
  listEl().style.bottom = ''
})

test('the arrows, Home and End reach every row', async () => {
  row('s0000')?.focus()
  for (const [key, name] of [
    ['ArrowDown', 's0001'],
    ['End', 's2999'],
    ['ArrowDown', 's2999'],
    ['ArrowUp', 's2998'],
  ] as const) {
    press(key)
    expect(document.activeElement).toBe(row(name))
    expect(inSight(row(name) as HTMLElement)).toBe(true)
  }
  press('PageUp')
  press('PageDown')
  expect(document.activeElement).toBe(row('s2998'))
  // Scrolled far away, the row has left the page: the keys go on from it all the same.
  listEl().scrollTop = 0
  await expect.poll(() => document.activeElement).toBe(listEl())
  press('ArrowUp')
  expect(document.activeElement).toBe(row('s2997'))
  press('Enter')
  expect(_plIdx).toBe(2997)
})

test('liked and recent songs are found under their keys; the next one is marked', () => {
  setItems([...songs(3), { name: 's0001', size: 2 }, { name: 's0001', size: 2 }], 0)
  const like = () => ['s0002', 'gone'].map((name) => _plToggleLike({ name, size: 1 }))
  like()
  setRecent(['s0001|2', 'gone|1', 's0000|1'])
  listChanged()
  expect(row('s0001')?.querySelector('.pl-next')).not.toBeNull()
  expect(document.querySelectorAll('.pl-next')).toHaveLength(1)
  setSrcKeys(['s0000|1', 's0002|1'])
  expect(row('s0002')?.querySelector('.pl-next')).not.toBeNull()
  setSrcKeys(null)
  setPlayMode('shuffle')
  listChanged()
  expect(document.querySelectorAll('.pl-next')).toHaveLength(0)
  setPlayMode('loop')
  showTab('liked')
  expect(names()).toEqual(['s0002'])
  showTab('recent')
  expect(names()).toEqual(['s0001', 's0000'])
  expect(row('s0000')?.ariaCurrent).toBe('true')
  like()
  setRecent([])
})

test('while songs are selected a tap plays none, and the selection ends with its page', () => {
  setSelMode(true)
  listChanged()
  row('s0001')?.click()
  expect([[..._plSelected], _plIdx]).toEqual([['s0001|1'], -1])
  _plSelAllToggle()
  expect([_plSelected.size, document.querySelectorAll('.picked').length]).toEqual([3000, rows().length])
  _plSelAllToggle()
  expect(_plSelected.size).toBe(0)
  showTab('recent')
  expect(_plSelMode).toBe(false)
})
