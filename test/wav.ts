/** A real song for tests: silence, or a tone of that many Hz, as 8-bit mono. */
export function wav(seconds = 1, hz = 0, name = 'song.wav') {
  const rate = 8000
  const samples = Math.round(seconds * rate)
  const bytes = new DataView(new ArrayBuffer(44 + samples))
  const text = (at: number, value: string) => {
    for (let i = 0; i < value.length; i++) bytes.setUint8(at + i, value.charCodeAt(i))
  }
  text(0, 'RIFF')
  bytes.setUint32(4, 36 + samples, true)
  text(8, 'WAVEfmt ')
  bytes.setUint32(16, 16, true)
  bytes.setUint16(20, 1, true)
  bytes.setUint16(22, 1, true)
  bytes.setUint32(24, rate, true)
  bytes.setUint32(28, rate, true)
  bytes.setUint16(32, 1, true)
  bytes.setUint16(34, 8, true)
  text(36, 'data')
  bytes.setUint32(40, samples, true)
  for (let i = 0; i < samples; i++)
    bytes.setUint8(44 + i, 128 + 100 * Math.sin((i / rate) * hz * 2 * Math.PI))
  return new File([bytes], name, { type: 'audio/wav' })
}
