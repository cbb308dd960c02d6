import { _zvDialogEl } from '../core/dialog/dialog'
import { hasRemote } from '../core/platform/platform'

/** What Space or Enter would press again. The player's own sliders are among them: the page's arrows seek and change the
 *  volume in steps of a better size. */
const PRESSED = 'button, a, [role=button], #ppSeek, #ppVol'

/** Space means pause to whoever has a mouse or a finger on the page, not the button that they used last. Nothing that is
 *  pressed so keeps the focus, nor does a control to which an opening or closing panel gives it: what is around it has it.
 *  Questions are answered by either hand, and so is a menu that has opened. */
export function startPointerFocus() {
  if (hasRemote) return
  let byHand = false
  let pressed: EventTarget | null = null
  const onPress = () => {
    byHand = true
  }
  addEventListener(
    'pointerdown',
    ({ target }) => {
      pressed = target
      onPress()
    },
    true,
  )
  const onKey = ({ key }: KeyboardEvent) => {
    if (/^(Tab|Enter)$/.test(key)) byHand = false
    else if (byHand && /^(Arrow|Home|End|Page)/.test(key)) {
      // It may go through a list; the next key may be for the music again.
      byHand = false
      setTimeout(onPress)
    }
  }
  addEventListener('keydown', onKey, true)
  addEventListener('focusin', ({ target }) => {
    const el = target as HTMLElement
    if (!byHand || _zvDialogEl || !el.matches(PRESSED)) return
    if (el.closest('[role=menu]') && !el.contains(pressed as Node | null)) return
    el.blur()
    el.parentElement?.closest<HTMLElement>('[tabindex]')?.focus({ preventScroll: true, focusVisible: false })
  })
}
