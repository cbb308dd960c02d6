const icon = (paths: string) =>
  `<svg class="pp-mode-ic" width="18" height="18" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${paths}</svg>`

const ARCS = '<path d="M4 11V9a4 4 0 0 1 4-4h11M16 2l3 3-3 3M20 13v2a4 4 0 0 1-4 4H5M8 22l-3-3 3-3"/>'

/** Icons of the play modes. */
export const PP_SVG_LOOP = icon(ARCS)
export const PP_SVG_ONE = icon(`${ARCS}<path stroke-width="1.4" d="M10.8 10.4l1.6-1v5.4"/>`)
export const PP_SVG_SHUFFLE = icon(
  '<path d="M3 17h3.2c1.6 0 2.6-.8 3.5-2.1l3.4-5.8C14 7.8 15 7 16.6 7H20M3 7h3.2c1.6 0 2.6.8 3.5 2.1l.6 1M13.1 14.9c.9 1.3 1.9 2.1 3.5 2.1H20M17 4l3 3-3 3M17 14l3 3-3 3"/>',
)
