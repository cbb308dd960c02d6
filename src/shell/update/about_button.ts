import { part } from '../../core/markup'

const button = () => part<HTMLButtonElement>('#abtUpdateBtn')
const show = (text: string, disabled = false) => Object.assign(button(), { textContent: text, disabled })

let check = () => {}

/** The button on the page about the program: it checks, and then offers what was found. */
export const aboutButton = {
  busy: false,
  start(run: () => void) {
    check = run
    button().hidden = false
    aboutButton.reset()
  },
  reset() {
    aboutButton.busy = false
    show('检查更新').onclick = check
  },
  wait(text: string) {
    aboutButton.busy = true
    show(text, true)
  },
  /** A tap does this, and does not check again. */
  offer(text: string, act: () => void) {
    aboutButton.busy = false
    show(text).onclick = act
  },
}
