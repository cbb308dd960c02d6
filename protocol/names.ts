/** Characters that nobody sees, and those that turn the direction of what follows. */
const HIDDEN = /[\p{Cc}\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/gu
const BLANK = /^[\p{C}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]*$/u
/** A name from outside as it may stand in lists and sentences; "" for one that shows nothing. */
export function nameOf(value: unknown) {
  const name = typeof value === 'string' ? value.replace(HIDDEN, '') : ''
  return BLANK.test(name) ? '' : name
}
