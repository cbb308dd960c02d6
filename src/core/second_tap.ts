import { setText } from './controls'
import { DOUBLE_MS } from './double_tap'

const ARMED_MS = 3000
const ASKS = '确认删除？'

/** What is deleted for good takes a second tap within three seconds, with nothing between them. */
export function onSecondTap(button: HTMLElement, remove: () => void) {
  let disarm: (() => void) | null = null
  let asked = 0
  button.onclick = (e) => {
    if (disarm) {
      if (e.detail && e.timeStamp - asked < DOUBLE_MS) return // nobody has read the question yet
      disarm()
      return remove()
    }
    asked = e.timeStamp
    const { textContent, ariaLabel } = button
    const look = (text: string, label: string | null, on: boolean) => {
      setText(button, text)
      button.ariaLabel = label
      button.classList.toggle('danger', on)
    }
    const end = new AbortController()
    const timer = setTimeout(() => disarm?.(), ARMED_MS)
    disarm = () => {
      disarm = null
      clearTimeout(timer)
      end.abort()
      look(textContent ?? '', ariaLabel, false)
    }
    look(ASKS, ariaLabel && ASKS, true)
    const onClick = ({ target }: MouseEvent) => target === button || disarm?.()
    document.addEventListener('click', onClick, { signal: end.signal })
  }
}
