/** Where the system's menu, marking text and dragging are wanted. */
const _ZV_MENU_FREE = 'input, textarea, select, [contenteditable="true"], [contenteditable=""], .pl-lib-url'
const GUARDED = '#playerPanel, #xfadeHud'

const _ZV_TOUCHY = () => 'ontouchstart' in window || matchMedia('(pointer: coarse)').matches

/** A long press means the row under the finger, not the system's offers to mark or share it. */
export function guardTouch() {
  if (!_ZV_TOUCHY()) return
  for (const type of ['contextmenu', 'selectstart', 'dragstart'])
    document.addEventListener(
      type,
      (e) => {
        const target = e.target as Node | null // a text, when marking begins
        const el = target instanceof Element ? target : target?.parentElement
        if (el?.closest(GUARDED) && !el.closest(_ZV_MENU_FREE)) e.preventDefault()
      },
      { passive: false },
    )
}
