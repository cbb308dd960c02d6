// Televisions have no console: what fails there is shown on the screen, from the first moment on.
import { isTv } from '../platform/record'
import { isPlaceholder, PUBLIC_ENTRY } from '../settings'

const LATE_MS = 3500
const loaded = () => (window as { _zvLoaded?: boolean })._zvLoaded

let closeLast = () => {}

/** Shows the newest message, in place of the one before. Returns what closes it. */
function report(text: string) {
  closeLast()
  const box = document.createElement('div')
  const bar = document.createElement('div')
  const hint = document.createElement('span')
  const close = document.createElement('button')
  box.className = 'tvErr'
  box.appendChild(bar)
  box.appendChild(document.createTextNode(text))
  bar.appendChild(hint)
  bar.appendChild(close)
  hint.textContent = '按 OK 键或点任意位置关闭'
  close.textContent = '关闭 ✕'
  const onKey = (e: KeyboardEvent) => {
    if (e.key === 'Escape' || e.key === 'Esc') end()
  }
  const end = () => {
    box.remove()
    removeEventListener('keydown', onKey)
  }
  box.onclick = end
  addEventListener('keydown', onKey)
  document.body.appendChild(box)
  close.focus()
  closeLast = end
  return end
}

// Requests that the page itself breaks off are no faults.
const aborted = (error: unknown) => (error as Error | undefined)?.name === 'AbortError'

if (isTv(navigator)) {
  addEventListener('error', (e) => {
    if (!e.message || aborted(e.error)) return
    const stack = String(e.error?.stack ?? '').slice(0, 500)
    report(
      `❌ JS 执行崩了！\n\n${e.error?.name || 'Error'}: ${e.error?.message || e.message}\n\n` +
        `行 ${e.lineno || '?'} 列 ${e.colno || '?'}\n\n${stack}`,
    )
  })
  addEventListener('unhandledrejection', ({ reason }) =>
    report(`❌ Promise 崩了！\n\n${reason?.message ?? reason}`),
  )
  setTimeout(() => {
    if (loaded()) return
    const waiting = document.createElement('div')
    if (!window.ZV_PLATFORM?.isCar) {
      waiting.id = 'zvTvDbg'
      waiting.textContent = '⏳ 加载中...'
      document.body.appendChild(waiting)
    }
    const close = report(
      '❌ QiravoDJ JS 加载失败！\n\nzvLoaded=false\n\n你的电视浏览器（TV Bro）可能版本太老，\n不支持新版 JS 语法。\n\n' +
        `试试用电脑浏览器访问\n${isPlaceholder(PUBLIC_ENTRY) ? `${location.origin}/` : PUBLIC_ENTRY}\n看是否正常。`,
    )
    // On a slow line it comes all the same.
    const timer = setInterval(() => {
      if (!loaded()) return
      clearInterval(timer)
      close()
      waiting.remove()
    }, 250)
  }, LATE_MS)
}
