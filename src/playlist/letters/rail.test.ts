/*
 * Tries the letter rail, the pill and the lookup of neighbouring songs on a page with real layout,
 * finding rows by screen position and telling them apart by name|size keys. The first two tests
 * use the 2000 songs from beforeEach, the last sets its own. Query, selection mode and order
 * outlive a test and beforeEach does not reset them, so a test that changes them puts them back.
 */
import { beforeEach, expect, test } from 'vitest'
import { startElement } from '../../audio/element'
import { part } from '../../core/markup'
import { seekTo } from '../../playback/position'
import { _plCaptureSrc, _plSrcPeekKey, setSrcKeys } from '../../playback/transport'
import { _plItems, setItems } from '../../songs/list'
import { listEl, setOrder, setQuery } from '../list_state'
import { startNowPill } from '../now_pill/now_pill'
import { setPlayerPanel } from '../panel/panel'
import { startRender } from '../render'
import { setSelMode } from '../selection'
import { showTab, startTabs } from '../tabs/tabs'
import { startViews } from '../views'
import { startRail } from './rail'

const rail = () => part('#plAzRail')
const rowAt = (px: number) => {
  const { left, top } = listEl().getBoundingClientRect()
  return document.elementFromPoint(left + 40, top + px)?.closest<HTMLElement>('.pl-item')?.dataset.key
}
const point = (type: string, share: number) => {
  const { left, top, height } = rail().getBoundingClientRect()
  const clientY = top + share * height
  rail().dispatchEvent(
    new PointerEvent(type, { pointerId: 1, clientX: left + 9, clientY, bubbles: true, cancelable: true }),
  )
}

beforeEach(() => {
  // Made-up pointer events have no active pointer, and the browser's own setPointerCapture would
  // throw for them.
  HTMLElement.prototype.setPointerCapture = () => {}
  startElement()
  startRender()
  startTabs()
  startRail()
  startNowPill()
  part('#playerPanel').style.animation = 'none'
  // These already stand in rail order: A, B, Q, #, with 500 rows each. Index 1100 is therefore the
  // 101st 七夕, whose key is 七夕|101.
  const names = ['阿雕', 'Beta', '七夕', '7']
  setItems(
    names.flatMap((name) => Array.from({ length: 500 }, (_, i) => ({ name, size: i + 1 }))),
    1100,
  )
  showTab('all')
  setPlayerPanel(true)
})

test('a finger on the letters leads to the first song of each', async () => {
  expect(rail().textContent).toBe('ABQ#')
  await expect.poll(() => listEl().matches('.has-az')).toBe(true)
  // Four letters share the rail: floor(0.3 × 4) = 1 is B, and 0.7 further down gives 2, which is
  // Q. A jump leaves 8 px above the row, so 12 px down lies inside it.
  point('pointerdown', 0.3)
  expect([rowAt(12), part('#plAzBub').textContent]).toEqual(['Beta|1', 'B'])
  point('pointermove', 0.7)
  expect([rowAt(12), part('.pl-az-l.cur').textContent]).toEqual(['七夕|1', 'Q'])
  setSelMode(true)
  setQuery('beta')
  expect([rail().matches('.on'), listEl().matches('.has-az')]).toEqual([false, false])
  setQuery('')
  setSelMode(false)
})

test('a pill leads back to the playing song', async () => {
  const pill = part('#plNowPill')
  seekTo(5)
  showTab('all')
  await expect.poll(() => [pill.matches('.on'), pill.textContent]).toEqual([true, '已暂停 · 七夕'])
  pill.click()
  await expect.poll(() => rowAt(listEl().clientHeight / 2)).toBe('七夕|101')
  await expect.poll(() => pill.matches('.on')).toBe(false)
  expect(part('.pl-flash').dataset.key).toBe('七夕|101')
  setQuery('beta')
  await expect.poll(() => pill.matches('.on')).toBe(false)
  setQuery('')
})

test('without a sequence the next song is the next one in the list, whatever is searched for', () => {
  startViews()
  setSrcKeys(null)
  setItems(
    ['b', '阿', 'c'].map((name) => ({ name, size: 1, oid: name })),
    0,
  )
  const neighbours = () => [_plSrcPeekKey(-1), _plSrcPeekKey(1)]
  // Sorted by reading, the list is 阿, b, c, and b is playing.
  expect(neighbours()).toEqual(['阿|1', 'c|1'])
  setQuery('c')
  expect(neighbours()).toEqual(['阿|1', 'c|1'])
  setQuery('')
  _plCaptureSrc()
  setItems([..._plItems, { name: 'bb', size: 1, oid: 'bb' }])
  expect(neighbours()).toEqual(['阿|1', 'bb|1'])
  setOrder('all', ['b|1', 'bb|1', '阿|1'])
  // c is missing from this order and comes last, so going back from b, the first, wraps round to
  // it.
  expect(neighbours()).toEqual(['c|1', 'bb|1'])
  setOrder('all', [])
})
