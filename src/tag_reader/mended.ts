/** Alphabets from before Unicode, and the pairs of bytes that their everyday signs are made of. */
const OLD = {
  gb18030: /[\xb0-\xd7][\xa1-\xfe]/,
  big5: /[\xa4-\xc6][@-~\xa1-\xfe]/,
  shift_jis: /\x82[\x9f-\xf1]|\x83[@-\x96]/,
}
type Alphabet = keyof typeof OLD

/** The likeliest one of a text that comes as if each byte were a letter. */
export function alphabetOf(text: string) {
  const pairs = text.match(/[\x81-\xfe]./gs) ?? []
  const everyday = (name: Alphabet) => pairs.filter((pair) => OLD[name].test(pair)).length
  return (Object.keys(OLD) as Alphabet[]).reduce((a, b) => (everyday(b) > everyday(a) ? b : a))
}

/** Old tags hold 30 bytes and may end within a sign, which is left out. */
function decode(bytes: Uint8Array, alphabet: string) {
  try {
    return new TextDecoder(alphabet, { fatal: true }).decode(bytes, { stream: true })
  } catch {
    return ''
  }
}

/** In UTF-8 a text makes sense by chance only as a few letters of far languages: 薛之谦 would be "Ѧ֮ǫ". */
const SENSE = /[\u0800-\uffff]|[a-z][\xc0-\u017f]|[\xc0-\u017f][a-z]|[\u0400-\u045f]{3}/i
/** Within a European word such letters are what they are: "Canção", "Füße", "CORAÇÃO", "Ænima". */
const WORD = /[A-Za-z][\xdf-\xff]{2}[A-Za-z]|[A-Z][\xc0-\xde]{2}[A-Z]|(?:^|[^\x80-\xff])[\xc0-\xff][a-z]{2}/
const PAIRS = /^(?:[\0-\x7f]|[\x80-\xff]{2})*$/
/** No European text has these, though many a second byte looks like a plain letter. */
const FOREIGN = /[\x80-\xff]{3}|[\x81-\x83]|(?:[\xa4-\xc6][@-~\xa1-\xfe]){2}/

/** Tags of old files say nothing about their alphabet, or a wrong one, and come as if each byte were a letter: "ÇçÌì" is
 *  晴天. The file's other texts tell more about it. */
export function mended(text = '', others = '') {
  if (!/[\x80-\xff]/.test(text) || /[^\0-\xff]/.test(text)) return text.trim()
  const bytes = Uint8Array.from(text, (sign) => sign.charCodeAt(0))
  const utf8 = decode(bytes, 'utf-8')
  if (SENSE.test(utf8)) return utf8.trim()
  const isOld = !WORD.test(text) && (PAIRS.test(text) || FOREIGN.test(text))
  return ((isOld && decode(bytes, alphabetOf(text + others))) || text).trim()
}
