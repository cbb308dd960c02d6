// Titles and artists out of file names: "乐队 - 晴天", "01. 晴天".

export const AUDIO_EXT = /\.(mp3|m4a|flac|wav|ogg|aac|opus|wma|ape|aiff|alac)$/i
const PAIR = /^(.{1,60}?)\s*-\s*(.{1,120})$/s
/** Before the artist: "01. 乐队 - 晴天", "03 - 乐队 - 晴天". "50 Cent" and "311" are artists. */
const TRACK_OF_PAIR = /^(?:\d{1,3}[.、)] ?(?!\d)|\d\d? - |0\d )(?=.+ - )/
const TRACK = /^\s*(?:disc\s*\d+\s*[-.]?\s*)?\d{1,3}[.、)]?\s+/i
const MOST_CHARS = 120

export function _zvGuessTags(name: string): { t: string; a: string } {
  const whole = name
    .replace(AUDIO_EXT, '')
    .replace(/[０-９]/g, (digit) => String.fromCharCode(digit.charCodeAt(0) - 0xfee0))
    .replace(/[–—−]/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(TRACK_OF_PAIR, '')
  const [, left = '', right = whole] = PAIR.exec(whole) ?? []
  const artist = /^\d{1,3}$/.test(left.trim()) ? '' : left.trim()
  const title = right.replace(TRACK, '').trim() || whole
  return { t: title.slice(0, MOST_CHARS), a: artist.slice(0, MOST_CHARS) }
}
