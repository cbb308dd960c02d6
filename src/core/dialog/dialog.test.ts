import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { _mkPicker } from '../picker/picker'
import { _dialogClose, _zvDialog, _zvDialogEl } from './dialog'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const veil = () => _zvDialogEl as HTMLElement

/** A focused button beneath the dialog. */
function opener(onclick = () => {}) {
  const btn = document.createElement('button')
  btn.textContent = '打开'
  btn.onclick = onclick
  document.body.append(btn)
  btn.focus()
  return btn
}

test('a button closes the dialog, then runs its own callback, which may open the next', async () => {
  const remove = vi.fn(() => void _zvDialog('', '<b>已删除</b>\n3 首'))
  const text = _zvDialog('删除', '3 首歌', ['删除', '取消'], [remove, null])
  await userEvent.click(button('取消'))
  expect([_zvDialogEl, text?.isConnected]).toEqual([null, false])
  expect(remove).not.toHaveBeenCalled()

  _zvDialog('删除', '3 首歌', ['删除', '取消'], [remove, null])
  await userEvent.click(button('删除'))
  expect(remove).toHaveBeenCalledOnce()
  expect(document.querySelectorAll('[data-zvdlg]')).toHaveLength(1)
  expect(veil().querySelector('p')?.textContent).toBe('<b>已删除</b>\n3 首')
})

test('the dim area, Escape, a successor and a back step close without an answer', async () => {
  const answer = vi.fn()
  const open = () => void _zvDialog('标题', '内容', undefined, [answer])
  const btn = opener()
  const ways = {
    tap: () => userEvent.click(veil(), { position: { x: 5, y: 5 } }),
    escape: () => userEvent.keyboard('{Escape}'),
    back: _dialogClose,
  }
  for (const [name, close] of Object.entries(ways)) {
    open()
    open()
    expect(document.querySelectorAll('[data-zvdlg]')).toHaveLength(1)
    await userEvent.click(page.getByText('内容', { exact: true }))
    expect(_zvDialogEl).not.toBeNull()
    await close()
    expect([name, _zvDialogEl, document.activeElement]).toEqual([name, null, btn])
  }
  expect(answer).not.toHaveBeenCalled()
})

test('the focus starts on the last button and stays inside', async () => {
  const beneath = opener()
  _zvDialog('删除', '3 首歌', ['删除', '取消'])
  const [remove, cancel] = veil().querySelectorAll('button')
  expect(document.activeElement).toBe(cancel)
  await userEvent.keyboard('{Tab}')
  expect(document.activeElement).toBe(remove)
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  expect(document.activeElement).toBe(cancel)
  beneath.focus()
  expect(document.activeElement).toBe(cancel)
})

test.for(['Enter', ' '])('the key that opens a dialog does not answer it: "%s"', async (key) => {
  const btn = opener(() => void _zvDialog('标题', '内容'))
  btn.onkeydown = () => btn.click()
  await userEvent.keyboard(`{${key}>3/}`)
  expect(_zvDialogEl).not.toBeNull()
  await userEvent.keyboard(`{${key}}`)
  expect(_zvDialogEl).toBeNull()
})

test('a careful question is answered by no press that began before one could read it', async () => {
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'requestAnimationFrame', 'cancelAnimationFrame'],
  })
  onTestFinished(() => void vi.useRealTimers())
  const answer = vi.fn()
  _zvDialog('连接？', '内容', ['连接', '不连接'], [answer, answer], { careful: true })
  const row = veil().querySelector('.ask-row') as HTMLElement
  const early = async () => {
    vi.advanceTimersByTime(480)
    expect(row.ariaDisabled).toBe('true')
    await userEvent.click(veil(), { position: { x: 5, y: 5 } })
    await userEvent.click(button('连接'), { force: true })
    await userEvent.keyboard('{Enter}{ }{Escape}')
  }
  await early()
  // The time is over while a key is held.
  const onKey = (e: KeyboardEvent) => e.repeat && vi.advanceTimersByTime(100)
  window.addEventListener('keydown', onKey, true)
  await userEvent.keyboard('{ >4/}')
  window.removeEventListener('keydown', onKey, true)
  expect(row.ariaDisabled).toBeNull()
  // The window comes to the front.
  dispatchEvent(new Event('focus'))
  await early()
  expect([_zvDialogEl, answer.mock.calls]).toEqual([veil(), []])
  vi.advanceTimersByTime(100)
  await userEvent.click(button('连接'))
  expect([_zvDialogEl, answer.mock.calls.length]).toEqual([null, 1])
})

test('Escape closes the dialog above a picker, then the picker, and marks each key handled', async () => {
  const handled: boolean[] = []
  const ladder = (e: KeyboardEvent) => void handled.push(e.defaultPrevented)
  const onDel = () => void _zvDialog('删除', '预设', ['删除', '取消'])
  const btn = opener(() => _mkPicker(btn, [{ id: 1, name: '预设', del: true }], () => {}, { onDel }))
  btn.click()
  await userEvent.click(button('删除 预设'))
  window.addEventListener('keydown', ladder)
  await userEvent.keyboard('{Escape}')
  window.removeEventListener('keydown', ladder)
  expect([_zvDialogEl, handled]).toEqual([null, [true]])
  expect(document.getElementById('zv-picker')).not.toBeNull()
  await userEvent.keyboard('{Escape}')
  expect(document.getElementById('zv-picker')).toBeNull()
})

test.for([320, 390, 1280])('%i px wide, each line of buttons is as wide as the title', async (width) => {
  await page.viewport(width, 640)
  for (const labels of [
    ['📁 整个文件夹', '🎵 选择文件（可多选）'],
    ['📁 重新导入', '🗑 从列表移除', '知道了'],
    ['删除', '取消'],
    ['知道了'],
  ]) {
    _zvDialog('标题', '选择导入方式（已添加的歌曲不会被清空）：', labels)
    const title = veil().querySelector('h2')?.getBoundingClientRect()
    const boxes = [...veil().querySelectorAll('button')].map((el) => el.getBoundingClientRect())
    for (const top of new Set(boxes.map((box) => box.top))) {
      const line = boxes.filter((box) => box.top === top)
      expect([line[0]?.left, line.at(-1)?.right]).toEqual([title?.left, title?.right])
    }
  }
})
