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
export const _imeBusyNow = (field: HTMLElement | null | undefined, event?: Event) =>
  (!!field && composing.has(field)) || (event as InputEvent | KeyboardEvent | undefined)?.isComposing === true
