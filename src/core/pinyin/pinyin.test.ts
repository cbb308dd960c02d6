import { expect, test } from 'vitest'
import { _zvFullOf, _zvInitials, _zvPyReady } from './pinyin'

test.each([
  ['海阔天空', 'hktk', 'haikuotiankong'],
  ['Love 你', 'loven', 'loveni'],
  ['A1-b 🎵', 'a1b', 'a1b'],
  // The everyday characters nearest to a boundary.
  ['他她它西吸希七妻鹅', 'tttxxxqqe', 'tatataxixixiqiqie'],
  ['北京那点千乐女略嗯', 'bjndqlnln', 'beijingnadianqianlenvlven'],
  // Read in two ways: initials go by where the collation has it.
  ['长城谁', 'zcs', 'changchengshui'],
  [undefined, '', ''],
])('%s is typed %s and %s', (text, initials, full) => {
  expect([_zvPyReady(), _zvInitials(text), _zvFullOf(text)]).toEqual([true, initials, full])
})
