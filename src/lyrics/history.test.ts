import { expect, test } from 'vitest'
import { _history, recordHistory, startHistory } from './history'

test.each(['no json', '{"title":"a"}', '[null,{"title":""}]'])('%s begins an empty history', (text) => {
  localStorage.setItem('zv_lyric_history_v1', text)
  startHistory()
  expect(_history()).toEqual([])
})

test('20 titles are kept, each once, the newest first', () => {
  for (let i = 0; i < 21; i++) recordHistory(`Song ${i}`, 'x')
  recordHistory('song 5 ')
  startHistory() // a new page
  const titles = _history()
  expect([titles.length, titles[0], titles[1], titles.at(-1)]).toEqual([20, 'song 5 ', 'Song 20', 'Song 1'])
})
