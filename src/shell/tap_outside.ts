import { askLayer, happenedIn, inLayer, layerOf, layerOpen, openLayers } from '../core/layers'

/** Beside the panels themselves: where a tap means something else than the empty picture. */
const CONTROLS = [
  '[data-zvdlg]',
  '#ui',
  '#playerBtn',
  '#miniBar',
  '#mbProgress',
  '#lockOverlay',
  '#milkLikeBar',
  '#xfPopG',
  '#xfPopS',
  '#xfadeHud',
  // The page itself clicks these when it asks for files or saves one.
  'input[type=file]',
  'a[download]',
].join()

/** Where the press began. Marking text on a card may end on the dark beside it: that is no tap there. */
let pressed: EventTarget | null = null
/** It began inside a panel. Letting go elsewhere, where a question has come up meanwhile, closes nothing. */
let pressedInside = false

/** Inside any layer. Whoever taps a line of the lyric list has found it: that list closes like the rest. */
const inside = (e: Event) => inLayer(e) && !happenedIn(e, '#lyricsAllPanel')

/** A tap on the picture closes everything that is open. */
function _onEmptyScreenClick(e: MouseEvent) {
  const target = e.target
  const began = pressed ?? target
  pressed = null
  if (e.__zvKeepPanels || !(target instanceof Element)) return
  const page = openLayers().find((id) => target.id === id && layerOf(id)?.page)
  if (page && began === target) askLayer(page, 'back')
  const strayed = pressedInside && began !== target
  if (strayed || happenedIn(e, CONTROLS) || inside(e)) return
  for (const id of openLayers().reverse()) if (layerOpen(id)) askLayer(id, 'outside')
}

/** After everyone who marks a click or opens something with it. */
export function startTapOutside() {
  document.addEventListener(
    'pointerdown',
    (e) => {
      pressed = e.target
      pressedInside = inside(e)
    },
    true,
  )
  document.addEventListener('click', _onEmptyScreenClick)
}
