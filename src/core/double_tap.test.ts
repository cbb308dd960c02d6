import { beforeEach, expect, test } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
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

test('a finger taps a row that is drawn anew beneath it, but no other one that comes in its place', async () => {
  const tapped: string[] = []
  const draw = (text: string, key = text) => {
    const row = document.createElement('div')
    row.className = 'row'
    row.style.cssText = 'position: fixed; inset: 0; z-index: 9999'
    row.dataset.key = key
    row.textContent = text
    row.onclick = () => tapped.push(text)
    return row
  }
  const session = cdp() as unknown as { send(name: string, options: object): Promise<void> }
  const touch = (type: string, ...touchPoints: object[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints })
  for (const next of [draw('b'), draw('a 3:12', 'a')]) {
    const row = draw('a')
    row.onpointerdown = () => row.replaceWith(next)
    document.body.append(row)
    await touch('touchStart', { x: 99, y: 99 })
    await touch('touchEnd')
  }
  await expect.poll(() => tapped).toEqual(['a 3:12'])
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
