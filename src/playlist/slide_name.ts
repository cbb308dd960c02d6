import { clamp } from '../core/text'

const MIN_PX = 24

/** For what measures names: runs once with the next frame, however often it is asked for. The frame lays out the page
 *  anyway; in the middle of a change of song that would be one more time. */
export function withFrame(run: () => void) {
  let asked = false
  return () => {
    if (asked) return
    asked = true
    requestAnimationFrame(() => {
      asked = false
      run()
    })
  }
}

/** A name that its line cuts off slides to its end and back. The line holds the text in one element. */
export function slideName(line: HTMLElement, on = true) {
  line.classList.remove('mq')
  if (!on || matchMedia('(prefers-reduced-motion: reduce)').matches) return
  const hidden = line.scrollWidth - line.clientWidth
  if (hidden <= MIN_PX) return
  line.style.setProperty('--mq-dx', `${-hidden}px`)
  line.style.setProperty('--mq-dur', `${clamp((hidden / 26) * 1.5 + 2.6, 6, 16).toFixed(2)}s`)
  line.classList.add('mq')
}
