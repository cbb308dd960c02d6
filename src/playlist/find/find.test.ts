import { beforeEach, expect, test } from 'vitest'
import type { PlaylistItem } from '../../songs/list'
import { setItems } from '../../songs/list'
import { __zvTagSave } from '../../songs/tags'
import { setQuery } from '../list_state'
import { _plShownView } from '../views'

const shown = () => _plShownView('all').map(({ it }) => it.name)
const titled = (...names: string[]): PlaylistItem[] => names.map((name) => ({ name, size: 1 }))

beforeEach(() => setQuery(''))

test.each([
  ['hktk', ['海阔天空']],
  ['HaiKuo', ['海阔天空']],
  ['otian', ['海阔天空']],
  ['海阔', ['海阔天空']],
  ['hktk 乐队', ['海阔天空']],
  ['hktk beijing', []],
  ['h', ['Love Her']], // one letter would be the initial of almost every song
  ['ac/dc', ['AC/DC 北京']],
  ['ac/', ['AC/DC 北京']],
  ['k-t', []],
  ['arger', ['Ärger']],
  ['ÁRG', ['Ärger']],
])('"%s" finds %j', (query, found) => {
  setItems([{ name: '海阔天空', artist: '乐队' }, ...titled('Love Her', 'AC/DC 北京', 'Ärger')], -1)
  setQuery(query)
  expect(shown()).toEqual(found)
})

test.each([
  ['音乐', 'yinyue yinle yy yl'],
  ['快乐长大的都市', 'kuaile zhangda dushi doushi kl changda'],
  ['重逢曾经', 'chongfeng cengjing chongfengcengjing zhongfeng'],
])('%s is found by each of %s', (name, typed) => {
  setItems(titled(name), -1)
  for (const query of typed.split(' ')) {
    setQuery(query)
    expect(shown()).toEqual([name])
  }
})

test('songs stand by the reading of their titles; a new title has its place and is found at once, as is its artist', () => {
  const songs = titled('7 days', 'Alpha', '爱情', '🎵 beta', '阿雕', '七夕', '', 'Ärger')
  setItems(songs, -1)
  expect(shown()).toEqual(['阿雕', '爱情', 'Alpha', 'Ärger', '🎵 beta', '七夕', '', '7 days'])
  __zvTagSave('7 days|1', { t: '白日', a: '周末' })
  expect(shown().indexOf('7 days')).toBe(4)
  for (const query of ['bairi', '周末', 'zhoumo']) {
    setQuery(query)
    expect(shown()).toEqual(['7 days'])
  }
})
