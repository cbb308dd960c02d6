import { expect, test } from 'vitest'
import { _zvGuessApply, _zvGuessList } from './fill_tags'
import { _zvGuessTags } from './guess_tags'
import { setItems } from './list'
import { __zvTagSave, _zvTag } from './tags'

test.each([
  ['乐队 - 晴天', '乐队', '晴天'],
  ['01 - Intro', '', 'Intro'],
  ['01. 晴天.mp3', '', '晴天'],
  ['01.晴天', '', '01.晴天'],
  ['０３ 夜曲', '', '夜曲'],
  ['Disc 2 - 05 Song', 'Disc 2', 'Song'],
  ['A – B - C', 'A', 'B - C'],
  ['乐队 - 晴天 (Live ver. 2)', '乐队', '晴天 (Live ver. 2)'],
  ['01. 林间 - 一路向南', '林间', '一路向南'],
  ['03 - 林间 - 一路向南', '林间', '一路向南'],
  ['07 林间 - 一路向南', '林间', '一路向南'],
  ['50 Cent - In Da Club', '50 Cent', 'In Da Club'],
  ['311 - Amber', '', 'Amber'],
  ['1999 Song', '', '1999 Song'],
  ['07', '', '07'],
])('"%s" is by "%s" and called "%s"', (name, a, t) => expect(_zvGuessTags(name)).toEqual({ t, a }))

test('only what is missing is filled, and only where the name tells it', () => {
  const song = (name: string, more = {}) => ({ name, size: 1, ...more })
  setItems([song('晴天'), song('Y - Z'), song('乐队 - 夜曲'), song('A - B', { online: true })], -1)
  __zvTagSave('Y - Z|1', { t: 'X' })
  expect(_zvGuessList().map(({ key, addT, addA }) => [key, addT, addA])).toEqual([
    ['Y - Z|1', false, true],
    ['乐队 - 夜曲|1', true, true],
  ])
  expect(_zvGuessApply(_zvGuessList())).toBe(2)
  expect([_zvTag(song('Y - Z')), _zvTag(song('乐队 - 夜曲'))]).toMatchObject([
    { t: 'X', a: 'Y' },
    { t: '夜曲', a: '乐队' },
  ])
  expect(_zvGuessList()).toEqual([])
})
