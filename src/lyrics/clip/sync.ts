const FAR = 262_144

/** Offset of the first frame of MP3 or FLAC sound, -1 without one. */
export function _plFindSync(b: Uint8Array, isFlac: boolean) {
  const end = Math.min(b.length - 4, FAR)
  for (let i = b.indexOf(0xff); i >= 0 && i < end; i = b.indexOf(0xff, i + 1)) {
    const [kind = 0, rate = 0] = b.subarray(i + 1, i + 3)
    const isFrame = isFlac
      ? (kind & 0xfc) === 0xf8
      : (kind & 0xe0) === 0xe0 &&
        (kind & 0x18) !== 0x08 &&
        (kind & 0x06) !== 0 &&
        (rate & 0xf0) !== 0xf0 &&
        (rate & 0x0c) !== 0x0c
    if (isFrame) return i
  }
  return -1
}
