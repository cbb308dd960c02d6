import { expect, test } from 'vitest'
import { parseLRC } from './lrc'

test.each<[string, string, [number, string][]]>([
  ['a stamp with a fraction', '[00:12.34]Hello', [[12.34, 'Hello']]],
  [
    'several stamps share their words, and all lines are sorted',
    '[00:45.67][00:12.34] Hello \r\n\r\n[00:20]b',
    [
      [12.34, 'Hello'],
      [20, 'b'],
      [45.67, 'Hello'],
    ],
  ],
  [
    'a stamp stands anywhere; a gap keeps its place; more than 59 seconds count',
    'Hello [1:2]\n[00:75]',
    [
      [62, 'Hello'],
      [75, ''],
    ],
  ],
  ['tags, plain words and odd stamps are no lines', '[ti:Name]\n[offset:500]\n[00:01:00]x\nwords', []],
  [
    'karaoke files time each word; a tag is no line, wherever it stands',
    '[00:05.00]<00:05.00>Hel<00:05.20>lo <00:05.40> world\n[00:06]<00:06.0>你<00:06.2>好\n[00:00][by:x]',
    [
      [5, 'Hello world'],
      [6, '你好'],
    ],
  ],
  [
    'equal times keep their order',
    '[00:10]b\n[00:10]a',
    [
      [10, 'b'],
      [10, 'a'],
    ],
  ],
])('%s', (_, text, lines) => {
  expect(parseLRC(text).map(({ time, text }) => [time, text])).toEqual(lines)
})
