import { expect, test } from 'vitest'
import { detect } from '../../platform/record'

test.for([
  ['Mozilla/5.0 (SMART-TV; LINUX; Tizen 5.0) Version/5.0 TV Safari/537.36', 0, 'tv'],
  ['Mozilla/5.0 (Linux; Android 14; Pixel 8) Mobile', 5, 'pc android'],
  ['Mozilla/5.0 (Linux; Android 9; AFTMM)', 0, 'tv'],
  ['Mozilla/5.0 (Linux; Android 9) after all', 5, 'pc android'],
  ['Mozilla/5.0 (Linux; Android 12; Living TV)', 0, 'tv'],
  ['Mozilla/5.0 (Linux; Android 12; MyTVapp)', 5, 'pc android'],
  ['Mozilla/5.0 (Linux; Android 11) ZelvoriCar/3', 5, 'tv car'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X)', 5, 'ios'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X)', 0, 'pc'],
] as const)('%s with %i touch points is %s', ([userAgent, maxTouchPoints, expected]) => {
  const { name, isAndroid, isCar } = detect({ userAgent, maxTouchPoints })
  expect([name, isAndroid && 'android', isCar && 'car'].filter(Boolean).join(' ')).toBe(expected)
})
