import { setPageZoom } from '../page'
import { _TV_MODE } from './platform'

/** The height that the interface is laid out for on televisions. */
const HEIGHT = 540

/** Nobody reads a television from as near as a desk: the whole interface grows with the height of its page. The drawing
 *  surfaces keep the screen's own points. */
export function startTvZoom() {
  if (!_TV_MODE) return
  const root = document.documentElement
  const grow = () => {
    const zoom = Math.max(1, innerHeight / HEIGHT)
    root.style.setProperty('--tv', String(zoom))
    setPageZoom(zoom)
  }
  grow()
  // Older browsers measure enlarged elements in points of the page: what is placed by measuring would miss its place.
  // They can make the whole viewport smaller instead.
  if (Math.abs(root.getBoundingClientRect().width - innerWidth) > 2) {
    root.style.setProperty('--tv', '1')
    setPageZoom(1)
    const width = Math.round((innerWidth / innerHeight) * HEIGHT)
    document.querySelector('meta[name=viewport]')?.setAttribute('content', `width=${width}`)
  } else addEventListener('resize', grow) // before the layout, which listens later
}
