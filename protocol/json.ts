const [QUOTE, ESCAPE, COMMA, LIST, LIST_END, RECORD, RECORD_END] = Array.from('"\\,[]{}', (sign) =>
  sign.charCodeAt(0),
)
const DEEPEST = 100

/** Whether a JSON text has more values than that, or very many within each other. Each takes its time whenever the text is
 *  read, and a few kilobytes may unpack to millions; what is too deep can be read, and not be written again. */
export function isManifold(text: Uint8Array, most: number) {
  let [values, depth] = [0, 0]
  for (let i = 0; i < text.length; i++) {
    const sign = text[i]
    if (sign === QUOTE) {
      while (++i < text.length && text[i] !== QUOTE) if (text[i] === ESCAPE) i++
    } else if (sign === COMMA) values++
    else if (sign === LIST || sign === RECORD) {
      values++
      depth++
    } else if (sign === LIST_END || sign === RECORD_END) depth--
    if (values > most || depth > DEEPEST) return true
  }
  return false
}
