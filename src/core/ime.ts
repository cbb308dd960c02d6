// While a Chinese input method composes a word, the field holds letters that the user never meant, and Enter only
// picks a candidate. Every text field is bound here, and its handlers ask first.

const bound = new WeakSet<HTMLElement>()
const composing = new WeakSet<HTMLElement>()

/** Watches a text field. `onCommit` runs when a word has been chosen. A second call for the same field is ignored. */
export function _imeBind(field: HTMLElement | null | undefined, onCommit?: () => void) {
  if (!field || bound.has(field)) return
  bound.add(field)
  field.addEventListener('compositionstart', () => void composing.add(field))
  field.addEventListener('compositionend', () => {
    composing.delete(field)
    onCommit?.()
  })
}

/** A word is being composed: handlers of "input" and "keydown" return at once. */
export function _imeBusyNow(field: HTMLElement | null | undefined, event?: Event) {
  const { isComposing, keyCode } = (event ?? {}) as Partial<KeyboardEvent>
  // Safari tells the end of the word before the key that picked it, which then bears this code alone.
  return (!!field && composing.has(field)) || isComposing === true || keyCode === 229
}
