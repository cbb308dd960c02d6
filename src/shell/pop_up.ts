import { _zvTrapFocus } from '../core/dialog/focus_trap'
import { addLayer, type LayerId, layerOpened } from '../core/layers'
import { _setSpecStrip } from '../core/layout/layout'
import { part } from '../core/markup'

export interface PopUp {
  open(): void
  close(): void
}

/** A card on a dark page: `<div id="…" class="veil" hidden>` around it; or, with `sub`, a page in place of the settings.
 *  It takes the focus, keeps it, and gives it back. Back steps, Escape and a tap beside the card close it. `first` names
 *  the control that has the focus at first, `closed` runs when the card is gone. */
export function makePopUp(id: LayerId, first: string, closed = () => {}): PopUp {
  const page = part(`#${id}`)
  const focusFirst = () => part(first, page)
  let release: (() => void) | null = null
  const show = (on: boolean) => {
    page.hidden = !on
    if (!page.matches('.sub')) return
    document.body.classList.toggle('sub-open', on)
    _setSpecStrip(on)
  }

  const open = () => {
    if (release) return
    const opener = document.activeElement as HTMLElement | null
    const letGo = _zvTrapFocus(page, focusFirst)
    release = () => {
      letGo()
      opener?.focus({ preventScroll: true })
    }
    show(true)
    focusFirst().focus({ preventScroll: true })
    layerOpened(id)
  }
  const close = () => {
    if (!release) return
    page.style.removeProperty('--from-x')
    show(false)
    closed()
    release()
    release = null
  }
  addLayer(id, {
    isOpen: () => !page.hidden,
    back(fromX = 0) {
      close()
      page.style.setProperty('--from-x', `${fromX}px`) // it fades out where the finger let go of it
    },
    follows: () => page,
    escape: close,
    escapesFields: true,
    page: true,
  })
  return { open, close }
}
