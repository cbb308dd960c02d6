import { _zvTrapFocus } from '../../core/dialog/focus_trap'
import { addLayer, type LayerId, layerOpened } from '../../core/layers'
import { copyOf } from '../../core/markup'

const FADE_MS = 140

/** A modal card over the equaliser. It is in the page only while it is open, made anew each time. */
export function makeOverlay(id: LayerId, template: string, closed = () => {}) {
  let end = () => {}
  let isOpen = false

  /** `build` fills the card and returns what has the focus first. */
  const open = (build: (layer: HTMLElement) => HTMLElement) => {
    const opener = document.activeElement as HTMLElement | null
    end()
    document.getElementById(id)?.remove() // the one before may still be fading out
    const layer = copyOf(template)
    layer.id = id
    const first = build(layer)
    document.body.append(layer)
    const release = _zvTrapFocus(layer, () => first)
    isOpen = true
    end = () => {
      isOpen = false
      end = () => {}
      release()
      layer.classList.add('closing')
      setTimeout(() => layer.remove(), FADE_MS)
      closed()
      opener?.focus({ preventScroll: true })
    }
    first.focus({ preventScroll: true })
    layerOpened(id)
  }
  const close = () => end()
  addLayer(id, { isOpen: () => isOpen, back: close, escape: close, escapesFields: true, page: true })
  return { open, close }
}
