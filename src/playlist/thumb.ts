import { part } from '../core/markup'
import { listEl } from './list_state'
import { withFrame } from './slide_name'

const LEAST = 36
const HIDE_MS = 800

/** Sizes and places the thumb beside the list. */
function _plSbUpdate() {
  const thumb = part('#plThumb')
  const { clientHeight: room, scrollHeight: all, scrollTop } = listEl()
  thumb.hidden = room <= 0 || all <= room + 4
  if (thumb.hidden) return
  const height = Math.max(LEAST, (room * room) / all)
  thumb.style.height = `${height}px`
  thumb.style.transform = `translateY(${(scrollTop * (room - height)) / (all - room)}px)`
}

export function startThumb() {
  let timer = 0
  const poke = withFrame(() => {
    _plSbUpdate()
    part('#plThumb').classList.add('on')
    clearTimeout(timer)
    timer = window.setTimeout(() => part('#plThumb').classList.remove('on'), HIDE_MS)
  })
  listEl().addEventListener('scroll', poke, { passive: true })
}
