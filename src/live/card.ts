import { paintSwitch, setText } from '../core/controls'
import { event } from '../core/events'
import { part } from '../core/markup'

// "我的直播" in the settings: one card, which the computer's and the phone's broadcast share. A device has one of them.

/** This device broadcasts. */
export let onAir = false
export const onAirChanged = event('onAirChanged')

export function paintCard(text: string, live: boolean) {
  setText(part('#tvLiveVal'), text)
  const button = part('#tvLiveBtn')
  paintSwitch(button, live)
  setText(button, live ? '结束直播' : '开启直播')
  part('#tvLiveRow').classList.toggle('on', live)
  const changed = onAir !== live
  onAir = live
  if (changed) onAirChanged()
}

/** One press at a time; the button rests until it has been handled. The function that is returned presses it, or does
 *  something else in its place. */
export function pressOnce(usual: () => Promise<void>) {
  const button = part<HTMLButtonElement>('#tvLiveBtn')
  const press = async (work = usual) => {
    if (press.busy) return
    press.busy = true
    button.disabled = true
    try {
      await work()
    } finally {
      press.busy = false
      button.disabled = false
    }
  }
  press.busy = false
  button.onclick = () => press()
  return press
}
