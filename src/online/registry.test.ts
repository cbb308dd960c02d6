import { beforeEach, expect, test } from 'vitest'
import {
  _libApplyActive,
  _libConnect,
  _libDisconnect,
  _libDispName,
  _libRemove,
  _libRename,
  _libStoreLoad,
  _libStoreSave,
  _libTombLoad,
  _libUpsert,
  _libUpsertCode,
  LIB_ACTIVE,
  LIB_BASE,
  LIB_CONNECTED,
  LIBS,
  type LibraryEntry,
  settleOfficial,
} from './registry'

const OFFICIAL = 'https://songs'
const keep = (libs: unknown[], active = 'official', connected: unknown = ['official']) => {
  localStorage.setItem('zv_libs_v1', JSON.stringify({ libs, active, connected }))
  _libStoreLoad()
  settleOfficial(OFFICIAL)
}
const ids = () => LIBS.map(({ id }) => id)

test('the first start takes over the addresses of older versions, the last one connected', () => {
  localStorage.setItem('zv_online_history', JSON.stringify(['https://a/', OFFICIAL, 7, 'nonsense']))
  localStorage.setItem('zv_online_base', 'https://b')
  settleOfficial(OFFICIAL)
  expect([ids(), LIB_CONNECTED, _libApplyActive()?.url]).toEqual([
    ['official', 'c:https://a', 'c:https://b'],
    ['c:https://b'],
    'https://b',
  ])
})

test('at most three libraries are connected; leaving the active one browses the next', () => {
  keep([])
  const [a, b, c] = ['https://a', 'https://b', 'https://c/'].map((url) => _libUpsert(url)?.id as string)
  expect([a, b, c].map((id) => _libConnect(id as string))).toEqual([true, true, false])
  expect(_libConnect(a as string) && LIB_ACTIVE).toBe(a)
  _libDisconnect(a as string)
  _libApplyActive()
  expect([LIB_ACTIVE, LIB_BASE]).toEqual(['official', OFFICIAL])
})

test('a code leads on to the new address; what is removed stays away until it is added again', () => {
  keep([])
  const lib = _libUpsertCode('https://old', '123-456') as LibraryEntry
  expect(_libUpsertCode('https://new/', '123456')).toBe(lib)
  expect([lib.id, lib.url, _libUpsertCode(OFFICIAL, '654321')?.code]).toEqual([
    'p:123456',
    'https://new',
    undefined,
  ])
  expect([_libRemove(lib.id), _libRemove('official'), ids()]).toEqual([true, false, ['official']])
  expect(_libTombLoad()).toMatchObject([{ url: 'https://new' }])
  _libUpsert('https://new')
  expect(_libTombLoad()).toEqual([])
})

test('names: the own one, short; without one the default', () => {
  keep([{ id: 'x', name: 'home:8000', url: 'http://home:8000' }, { id: 'broken', url: 'ftp://x' }, null])
  const [official, lib] = LIBS as [LibraryEntry, LibraryEntry]
  expect([ids().length, _libDispName(official), _libDispName(lib)]).toEqual([2, '官方曲库', '第三方曲库'])
  _libRename('x', ` ${'家'.repeat(30)}`)
  expect(_libDispName(lib)).toHaveLength(24)
  // Only one is the official one.
  for (const name of ['官方云曲库', '官方 曲库\u200b']) {
    _libRename('x', name)
    expect(_libDispName(lib)).toBe('第三方曲库')
  }
})

test('a full disk takes nothing from the libraries in use', () => {
  keep([])
  _libUpsert('https://a')
  const set = Storage.prototype.setItem
  Storage.prototype.setItem = () => {
    throw new Error('full')
  }
  _libStoreSave()
  Storage.prototype.setItem = set
  _libStoreLoad()
  expect(ids()).toContain('c:https://a')
  _libStoreSave()
})

beforeEach(() => localStorage.clear())
