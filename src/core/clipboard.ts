/** Puts a text into the clipboard. Resolves to whether it worked; never rejects. */
export async function _copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    // Pages without HTTPS have no clipboard interface, and some phones refuse it.
    return _copyFallback(text)
  }
}

function _copyFallback(text: string): boolean {
  const before = document.activeElement as HTMLElement | null
  const area = document.createElement('textarea')
  try {
    area.value = text
    area.style.cssText = 'position:fixed;left:-9999px;opacity:0;pointer-events:none'
    // A modal layer takes the focus back from whatever lies outside it.
    ;(before?.closest('[data-zvdlg]') ?? document.body).append(area)
    area.focus({ preventScroll: true })
    area.select()
    return document.execCommand('copy')
  } catch {
    return false
  } finally {
    area.remove()
    before?.focus({ preventScroll: true })
  }
}
