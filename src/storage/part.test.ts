import { expect, test } from 'vitest'
import { idbPut, openDatabase } from '../core/db/db'
import { _dlSegKey } from './chunks'
import { __zvDur } from './durations'
import { beginningOf, reachOf } from './part'

test('a cover is no music: with half of that here, half of the song plays', async () => {
  await openDatabase()
  const bytes = new Uint8Array(700_000)
  // An ID3 tag of 400,000 bytes.
  bytes.set([0x49, 0x44, 0x33, 3, 0, 0, 0, 24, 52, 118])
  await idbPut('files', _dlSegKey('a|1000000', 0), new Blob([bytes]))
  const song = { name: 'a', size: 1_000_000, partial: true } as const
  const file = await beginningOf({ key: 'a|1000000', name: 'a' }, bytes.length)
  __zvDur.put('a|1000000', 60)
  expect(reachOf({ ...song, file }, file, true)).toBeCloseTo(30, 1)
})
