/** Tags of old files say nothing about their alphabet, and come as if each byte were a letter: "ÇçÌì" is 晴天. */
export function mended(text = '') {
  const bytes = Uint8Array.from(text, (sign) => sign.charCodeAt(0))
  // Within a word two such letters are what they are: "Canção", "Füße".
  if (/[A-Za-z][\xdf-\xff]{2}[A-Za-z]/.test(text)) return text.trim()
  const pairs = /[\x80-\xff]/.test(text) && /^(?:[\0-\x7f]|[\x80-\xff]{2})*$/.test(text)
  if (!pairs) return text.trim()
  try {
    return new TextDecoder('gbk', { fatal: true }).decode(bytes).trim()
  } catch {
    return text.trim()
  }
}
