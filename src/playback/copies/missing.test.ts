import { expect, test } from 'vitest'
import { startElement } from '../../audio/element'
import { startStatus } from '../../core/status/status'
import { _plIdx, _plItems, type PlaylistItem, setItems } from '../../songs/list'
import { askToPlay } from '../request'
import { findElsewhere } from './missing'

test('a song without its file asks the user, who may drop it', async () => {
  setItems(
    ['a', 'ghost', 'c'].map((name) => ({ name, size: 4, opfKey: `${name}|4` })),
    2,
  )
  startStatus()
  startElement()
  await findElsewhere(_plItems[1] as PlaylistItem, 'gone', askToPlay({ tap: true }))
  const drop = [...document.querySelectorAll('button')].find((b) => /移除/.test(b.textContent ?? ''))
  drop?.click()
  expect([_plItems.map(({ name }) => name), _plIdx]).toEqual([['a', 'c'], 1])
})
