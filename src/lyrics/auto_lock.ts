import { link } from './link'

/** The desktop program recognises the next song by itself: what it has told of its plans. */
export const autoLock = {
  enabled: true,
  /** Seconds that it waits after a lyric has ended. */
  grace: 30,
  /** Its next recognition, in milliseconds of the page's clock; 0 when none is announced. */
  nextAt: 0,
}

/** `at`: second of the server's audio clock. */
export function setAutoNextAt(at?: number) {
  autoLock.nextAt = typeof at === 'number' ? performance.now() + (at - link.wsAudioTime) * 1000 : 0
}
