import { expect, test } from 'vitest'
import { mended } from './mended'

test.each([
  ['ÇçÌì', '晴天'],
  ['ÇçÌì (Live)', '晴天 (Live)'],
  ['Björk', 'Björk'],
  ['Café', 'Café'],
  ['Canção', 'Canção'],
  ['Füße', 'Füße'],
  ['I°®U', 'I爱U'],
  ['晴天', '晴天'],
  ['Ænima ÇçÌ', 'Ænima ÇçÌ'],
])('%s is %s', (text, is) => expect(mended(text)).toBe(is))
