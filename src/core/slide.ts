import { _rotXY, pointIn } from './page'
import { clamp } from './text'

// A finger that comes down on a slider may have come to scroll what lies beneath. So it moves the slider once it goes
// along it, or leaves it where it came down; when the browser takes the finger away, nothing has been set. A mouse means
// what it presses.

interface Slide {
  /** The pointer moves the slider from now on. What this returns takes back all that it will have set: the browser or the
   *  system may take it away yet. */
  begin(): () => void
  /** It is there. */
  to(e: PointerEvent): void
  /** It has let go. */
  end?(): void
  /** The slider stands upright. */
  upright?: boolean
}

/** Further than any browser lets a finger tremble before it scrolls. */
const SURE_PX = 10
/** Width of a slider's thumb. */
const THUMB = 16

const ends = new WeakMap<Element, () => void>()
/** A pointer moves this slider: a value that goes on by itself is not shown meanwhile. */
export const isHeld = (slider: Element) => slider.classList.contains('drag')
/** What the slider stands for is another thing now: the pointer on it moves it no longer. */
export const letGo = (slider: Element) => ends.get(slider)?.()

/** Leads a slider along with the pointer that has come down on it. It has the class `drag` while it is moved. */
export function slide(down: PointerEvent, slider: HTMLElement, { begin, to, end, upright }: Slide) {
  if (down.button || ends.has(slider)) return
  down.preventDefault() // no mouse follows the touch, and no text is marked
  const from = _rotXY(down)
  const stop = new AbortController()
  const done = () => {
    stop.abort()
    ends.delete(slider)
    slider.classList.remove('drag')
  }
  ends.set(slider, done)
  let undo: (() => void) | undefined
  const move = (e: PointerEvent) => {
    if (!undo) {
      undo = begin()
      slider.classList.add('drag')
      slider.focus({ preventScroll: true, focusVisible: false }) // keys go on where the pointer left it
    }
    to(e)
  }
  const way = (e: PointerEvent) => {
    const { x, y } = _rotXY(e)
    const [dx, dy] = [Math.abs(x - from.x), Math.abs(y - from.y)]
    return upright ? { along: dy, across: dx } : { along: dx, across: dy }
  }
  const on = (type: 'pointermove' | 'pointerup' | 'pointercancel', run: (e: PointerEvent) => void) =>
    slider.addEventListener(type, (e) => e.pointerId === down.pointerId && run(e), { signal: stop.signal })

  on('pointermove', (e) => {
    const { along, across } = way(e)
    if (undo || (along >= SURE_PX && along >= across)) move(e)
  })
  on('pointerup', (e) => {
    const { along, across } = way(e)
    if (!undo && Math.max(along, across) < SURE_PX) move(e)
    done()
    if (undo) end?.()
  })
  on('pointercancel', () => {
    done()
    undo?.()
  })
  slider.setPointerCapture(down.pointerId)
  if (!/touch|pen/.test(down.pointerType)) move(down)
}

/** The browser's own sliders, wherever they are. `input` tells of each value, `change` of the one that stays. */
function slideRange(down: PointerEvent) {
  const slider = down.target
  if (!(slider instanceof HTMLInputElement) || slider.type !== 'range' || slider.disabled) return
  const [low, high] = [Number(slider.min || 0), Number(slider.max || 100)]
  const tell = (type: string) => slider.dispatchEvent(new Event(type, { bubbles: true }))
  let before = slider.value
  const set = (value: string) => {
    const old = slider.value
    slider.value = value
    if (slider.value !== old) tell('input')
  }
  slide(down, slider, {
    begin() {
      before = slider.value
      return () => set(before)
    },
    to(e) {
      const { x, width } = pointIn(slider, e)
      set(String(low + clamp((x - THUMB / 2) / (width - THUMB), 0, 1) * (high - low)))
    },
    end: () => slider.value !== before && tell('change'),
  })
}

export const startSliders = () => document.addEventListener('pointerdown', slideRange)
