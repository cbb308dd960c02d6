import { _hapt } from '../../core/haptics'
import { addLayer } from '../../core/layers'
import { hold, type LetGo } from '../../core/long_press'
import { _rotXY } from '../../core/page'

const HOLD_MS = 430
const MOVED_PX = 10
const IDLE_MS = 3200

/** Closes the card that is open. */
let close: (() => void) | null = null

export const startHoldCards = () =>
  addLayer('mixChoices', { isOpen: () => !!close, back: () => close?.(), escape: () => close?.() })

interface HoldCard {
  readonly on: boolean
  show(on: boolean): void
  /** True for a click that only ends the holding, or closes the card. */
  takesClick(): boolean
}

/** A card that opens while its button is held. It closes by a tap beside it, or when nobody touches it for a while.
 *  `opened` places it. */
export function holdCard(card: HTMLElement, button: HTMLElement, opened: () => void): HoldCard {
  let letGo: LetGo = () => false
  let idle = 0
  let at = { x: 0, y: 0 }
  /** The click that the finger's release makes is still to come. */
  let held = false

  const show = (on: boolean) => {
    clearTimeout(idle)
    if (on) close = () => show(false)
    else if (isOn()) close = null
    if (!on) {
      held = false
      if (card.contains(document.activeElement)) button.focus({ preventScroll: true })
    }
    card.classList.toggle('show', on)
    card.inert = !on
    if (on) opened()
  }
  const isOn = () => card.classList.contains('show')
  const wait = () => {
    clearTimeout(idle)
    if (isOn()) idle = window.setTimeout(show, IDLE_MS, false)
  }

  button.addEventListener('pointerdown', (e) => {
    if (e.button) return
    letGo()
    held = false
    at = _rotXY(e)
    letGo = hold(e, HOLD_MS, () => {
      show(true)
      held = true
      _hapt(8)
    })
  })
  button.addEventListener('pointermove', (e) => {
    const { x, y } = _rotXY(e)
    if (Math.max(Math.abs(x - at.x), Math.abs(y - at.y)) > MOVED_PX) letGo()
  })
  for (const type of ['pointerup', 'pointercancel', 'pointerleave'])
    button.addEventListener(type, (e) => {
      letGo(e)
      wait()
    })
  // A remote control holds OK. Browsers press a button as soon as the key goes down: here it waits for the release.
  button.addEventListener('keydown', (e) => {
    if (e.key !== 'Enter') return
    e.preventDefault()
    if (e.repeat) return
    letGo()
    letGo = hold(e, HOLD_MS, () => show(true))
  })
  button.addEventListener('keyup', (e) => {
    if (e.key !== 'Enter') return
    if (letGo(e)) button.click()
    else card.querySelector('button')?.focus({ preventScroll: true })
  })
  // Held fingers open the system's own menu, too.
  button.addEventListener('contextmenu', (e) => e.preventDefault())
  card.addEventListener('pointerdown', wait)
  card.addEventListener('focusout', ({ relatedTarget: to }) => {
    if (to && !card.contains(to as Node)) show(false)
  })
  document.addEventListener(
    'pointerdown',
    (e) => {
      const target = e.target as Node
      if (isOn() && !card.contains(target) && !button.contains(target)) show(false)
    },
    true,
  )
  return {
    get on() {
      return isOn()
    },
    show,
    takesClick() {
      if (held) {
        held = false
        return true
      }
      if (!isOn()) return false
      show(false)
      return true
    },
  }
}
