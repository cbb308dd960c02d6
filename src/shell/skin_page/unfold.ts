import { _tnSet } from '../../core/controls'
import { _rotRect } from '../../core/page'

/** Folds what belongs to a head, or unfolds it and scrolls until it is in sight, with the head above it. */
export function turn(head: Element, box: HTMLElement) {
  _tnSet(box, !!box.hidden)
  const body = head.closest('.skin-body')
  if (box.hidden || !body) return
  const [area, top, bottom] = [body, head, box].map((el) => _rotRect(el.getBoundingClientRect())) as [
    DOMRect,
    DOMRect,
    DOMRect,
  ]
  const by = Math.min(bottom.bottom - area.bottom, top.top - area.top)
  if (by > 0) body.scrollBy({ top: by, behavior: 'smooth' })
}
