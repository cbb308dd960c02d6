import { expect, test } from 'vitest'
import { forPlayerOnly, startTagInTwo } from './tag_in_two'

test('Chromium reads a song whose tag comes in two, and then asks for such songs', async () => {
  expect(forPlayerOnly()).toBe('&plays=1')
  startTagInTwo()
  await expect.poll(forPlayerOnly).toBe('&plays=2')
})
