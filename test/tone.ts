/** A real song for tests: a quiet tone of that many seconds, mono at 8 kHz. */
export function tone(name: string, seconds: number, hz = 440): File {
  const rate = 8000
  const n = Math.round(rate * seconds)
  const bytes = new DataView(new ArrayBuffer(44 + n * 2))
  const text = (at: number, value: string) => {
    for (let i = 0; i < value.length; i++) bytes.setUint8(at + i, value.charCodeAt(i))
  }
  text(0, 'RIFF')
  bytes.setUint32(4, 36 + n * 2, true)
  text(8, 'WAVEfmt ')
  bytes.setUint32(16, 16, true)
  bytes.setUint16(20, 1, true)
  bytes.setUint16(22, 1, true)
  bytes.setUint32(24, rate, true)
  bytes.setUint32(28, rate * 2, true)
  bytes.setUint16(32, 2, true)
  bytes.setUint16(34, 16, true)
  text(36, 'data')
  bytes.setUint32(40, n * 2, true)
  for (let i = 0; i < n; i++) bytes.setInt16(44 + i * 2, Math.sin((i * hz * 2 * Math.PI) / rate) * 9000, true)
  return new File([bytes], `${name}.wav`, { type: 'audio/wav' })
}
