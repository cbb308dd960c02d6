import { beforeEach, expect, test, vi } from 'vitest'
import {
  _plLikedKeys,
  _plLikeTs,
  _plPushRecent,
  _plRecentKeys,
  _plToggleLike,
  startFavourites,
} from './favourites'

beforeEach(() => {
  localStorage.clear()
  localStorage.zelvo_liked = '[]'
  startFavourites()
  localStorage.clear()
})

test('likes and recent plays come back, and every like has a time', () => {
  localStorage.zelvo_liked = '["A|1","B|2"]'
  localStorage.zv_like_ts = '{"A|1":5,"B|2":"x"}'
  localStorage.zelvo_recent = JSON.stringify(Array.from({ length: 250 }, (_, i) => `S|${i}`))
  vi.spyOn(Date, 'now').mockReturnValue(99)
  startFavourites()
  expect([..._plLikeTs]).toEqual([
    ['A|1', 5],
    ['B|2', 99],
  ])
  expect(_plRecentKeys.length).toBe(200)

  _plPushRecent({ name: 'S', size: 7 })
  _plToggleLike({ name: 'A', size: 1 })
  _plToggleLike({ name: 'C', size: 3 })
  expect(JSON.parse(localStorage.zelvo_recent).slice(0, 3)).toEqual(['S|7', 'S|0', 'S|1'])
  expect(JSON.parse(localStorage.zelvo_liked)).toEqual(['B|2', 'C|3'])
  expect(JSON.parse(localStorage.zv_unlike_ts)).toEqual({ 'A|1': 99 })
})

test('what another tab has liked stays when this one likes too', () => {
  startFavourites()
  localStorage.zelvo_liked = '["A|1"]'
  dispatchEvent(new StorageEvent('storage', { key: 'zelvo_liked' }))
  _plToggleLike({ name: 'B', size: 2 })
  expect(JSON.parse(localStorage.zelvo_liked)).toEqual(['A|1', 'B|2'])
})

test('unreadable likes leave everything empty', () => {
  localStorage.zelvo_liked = '{'
  localStorage.zv_like_ts = '{"A|1":5}'
  startFavourites()
  expect([_plLikedKeys.size, _plLikeTs.size]).toEqual([0, 0])
})
