import { beforeEach, vi } from 'vitest'

// The same evenings on a phone. Out of sight it lets a song only follow another one, and at once.

vi.hoisted(() =>
  Object.defineProperty(navigator, 'userAgent', {
    value:
      'Mozilla/5.0 (Linux; Android 14; Pixel 8) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Mobile Safari/537.36',
  }),
)

import './evenings.test'

// It tells each time that the page comes into sight.
beforeEach(() => void vi.spyOn(console, 'info').mockReturnValue())
