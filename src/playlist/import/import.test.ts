/*
 * Takes one growing list through three ways of import: a drop, the file input, then the phone
 * app's folder callback. Each expected list holds the names from the steps before, so the steps
 * depend on their order.
 */
import { expect, test } from 'vitest'
import { startElement } from '../../audio/element'
import { openDatabase } from '../../core/db/db'
import { _zvDialogEl } from '../../core/dialog/dialog'
import { startStatus } from '../../core/status/status'
import { _plItems, setItems } from '../../songs/list'
import { _plLibReadyResolve } from '../../storage/library_ready'
import { _plAddBtnClick, startImport } from './import'

const names = () => _plItems.map(({ name }) => name)
const file = (name: string) => new File(['sound'], name)

test('files come by the pickers, by drops and from the phone app; the page of an error is no song', async () => {
  startStatus()
  startElement()
  await openDatabase()
  _plLibReadyResolve()
  setItems([{ name: 'now', size: 1 }], 0)
  startImport()

  const data = new DataTransfer()
  data.items.add(file('dropped.mp3'))
  const overlay = document.getElementById('dropOverlay') as HTMLElement
  // dispatchEvent returns false once a listener has called preventDefault, so false here means the
  // drag was accepted. The event has to bubble because the listeners sit on window.
  const drag = (type: string) =>
    document.body.dispatchEvent(new DragEvent(type, { dataTransfer: data, bubbles: true, cancelable: true }))
  expect([drag('dragover'), overlay.hidden]).toEqual([false, false])
  // Puts up the question that the drop has to close.
  _plAddBtnClick()
  expect([drag('drop'), overlay.hidden, _zvDialogEl]).toEqual([false, true, null])
  await expect.poll(() => names()).toEqual(['now', 'dropped'])

  const input = document.getElementById('localInput') as HTMLInputElement
  // The transfer still holds dropped.mp3, so the input hands over both files, yet the list gains
  // only one name.
  data.items.add(file('picked.mp3'))
  input.files = data.files
  input.dispatchEvent(new Event('change'))
  await expect.poll(() => names()).toEqual(['now', 'dropped', 'picked'])
  expect(input.value).toBe('')

  // The missing file is left out, and 1 stays before 2 although its path sorts later.
  await window._zvOnFolderPicked?.([
    { name: 'missing.mp3', url: '/nowhere/missing.mp3' },
    { name: '1.mp3', url: URL.createObjectURL(file('1.mp3')), rel: 'Music/B/1.mp3' },
    { name: '2.mp3', url: URL.createObjectURL(file('2.mp3')), rel: 'Music/A/2.mp3' },
  ])
  expect(names()).toEqual(['now', 'dropped', 'picked', '1', '2'])
})
