/** Until then a panel slides (milliseconds of the page's clock): on phones the picture draws less often meanwhile. */
export let _panelAnimUntil = 0

export function _panelAnim(ms = 340) {
  _panelAnimUntil = performance.now() + ms
}
