import { beforeEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { _dialogClose, _zvDialog, _zvDialogEl } from './dialog/dialog'
import { emptyTaken, startDoubleTap } from './double_tap'
import { onSecondTap } from './second_tap'

beforeEach(() => {
  _dialogClose()
  startDoubleTap()
})

test('the second tap of a double tap neither closes a question that the first opened, nor hits what lay behind one', async () => {
  const behind = document.createElement('button')
  behind.style.cssText = 'position: fixed; inset: 0'
  document.body.append(behind)
  let [taps, answers] = [0, 0]
  behind.onclick = () => {
    taps++
    _zvDialog('', 'text', ['yes'], [() => answers++])
  }
  await userEvent.dblClick(behind, { position: { x: 9, y: 9 } })
  expect([taps, answers, !!_zvDialogEl]).toEqual([1, 0, true])
  await userEvent.dblClick(_zvDialogEl?.querySelector('button') as Element)
  expect([taps, answers, !!_zvDialogEl]).toEqual([1, 1, false])
  // Keys and the program itself press as fast as they like.
  behind.click()
  _zvDialogEl?.querySelector('button')?.click()
  behind.click()
  expect([taps, answers]).toEqual([3, 2])
})

test('a double tap sends what is in a field once', async () => {
  const field = document.createElement('input')
  const button = document.createElement('button')
  button.style.cssText = 'position: fixed; inset: auto 0 0; height: 40px; z-index: 9999' // far from the taps before
  document.body.append(field, button)
  const sent: string[] = []
  button.onclick = () => {
    sent.push(field.value)
    emptyTaken(field)
  }
  field.value = 'a'
  await userEvent.dblClick(button)
  expect(sent).toEqual(['a'])
})

test('what is deleted at a second tap outlives a double tap', async () => {
  const button = document.createElement('button')
  button.style.cssText = 'position: fixed; inset: 0 0 auto; height: 40px; z-index: 9999' // far from the taps before
  document.body.append(button)
  let removed = false
  onSecondTap(button, () => {
    removed = true
  })
  await userEvent.dblClick(button)
  expect(removed).toBe(false)
  button.click()
  expect(removed).toBe(true)
})
