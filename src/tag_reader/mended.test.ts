import { expect, test } from 'vitest'
import { mended } from './mended'

/** Bytes as they come, each as if it were a letter. */
const raw = (hex: string) => hex.replace(/../g, (byte) => String.fromCharCode(Number.parseInt(byte, 16)))

test.each([
  ['ÇçÌì', '晴天'],
  ['ÇçÌì (Live)', '晴天 (Live)'],
  ['Björk', 'Björk'],
  ['Café', 'Café'],
  ['Canção', 'Canção'],
  ['CORAÇÃO', 'CORAÇÃO'],
  ['Füße', 'Füße'],
  ['I°®U', 'I爱U'],
  ['晴天', '晴天'],
  ['Ænima ÇçÌ', 'Ænima ÇçÌ'],
  [raw('e699b4e5a4a9'), '晴天'],
  ['BeyoncÃ©', 'Beyoncé'],
  ['Ñ¦Ö®Ç«', '薛之谦'],
  [raw('90dbced28465d7df'), '愛我別走'],
  [raw('a950aa4eaddb'), '周杰倫'],
  [raw('83608346838a815b'), 'チェリー'],
  [`Live ${raw('ced2c3c7b6bccac7bac3baa2d7d3d6aecfc4ccecb5c4b7e7b5')}`, 'Live 我们都是好孩子之夏天的风'],
])('%s is %s', (text, is) => expect(mended(text)).toBe(is))
