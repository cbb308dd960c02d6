import { _zvTrapFocus } from '../core/dialog/focus_trap'
import { addLayer, type LayerId, layerOpened } from '../core/layers'
import { part } from '../core/markup'

export interface PopUp {
  open(): void
  close(): void
}

/** A card on a dark page: `<div id="…" class="veil" hidden>` around it. It takes the focus, keeps it, and gives it back.
 *  Back steps, Escape and a tap on the dark close it. `first` names the control that has the focus at first, `closed`
 *  runs when the card is gone. */
export function makePopUp(id: LayerId, first: string, closed = () => {}): PopUp {
  const page = part(`#${id}`)
  const focusFirst = () => part(first, page)
  let release: (() => void) | null = null

  const open = () => {
    if (release) return
    const opener = document.activeElement as HTMLElement | null
    const letGo = _zvTrapFocus(page, focusFirst)
    release = () => {
      letGo()
      opener?.focus({ preventScroll: true })
    }
    page.hidden = false
    focusFirst().focus({ preventScroll: true })
    layerOpened(id)
  }
  const close = () => {
    if (!release) return
    page.hidden = true
    closed()
    release()
    release = null
  }
  addLayer(id, {
    isOpen: () => !page.hidden,
    back: close,
    follows: () => page,
    escape: close,
    escapesFields: true,
    page: true,
  })
  return { open, close }
}
