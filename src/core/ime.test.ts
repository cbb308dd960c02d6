import { expect, test } from 'vitest'
import { _imeBind, _imeBusyNow } from './ime'

test('the Enter that picks a word is no answer, in the order of Safari either', () => {
  const field = document.createElement('input')
  const answered: string[] = []
  _imeBind(field)
  field.onkeydown = (e) => !_imeBusyNow(field, e) && answered.push(e.key)
  const press = (options: object) =>
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ...options }))

  field.dispatchEvent(new CompositionEvent('compositionstart'))
  press({ isComposing: true })
  field.dispatchEvent(new CompositionEvent('compositionend'))
  press({ keyCode: 229 })
  expect(answered).toEqual([])
  press({ keyCode: 13 })
  expect(answered).toEqual(['Enter'])
})
