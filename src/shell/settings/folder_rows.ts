import { _zvDialog } from '../../core/dialog/dialog'
import { part } from '../../core/markup'
import { _isAndroid, _isIOS, isStandalone } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import {
  _dirHandle,
  chooseFolder,
  folderAllowed,
  folderChanged,
  forgetFolder,
  refreshFolder,
} from '../../storage/folder'
import { _plRestoreLibrary } from '../../storage/restore'
import { openRow } from './row'

// The folder for downloads: choosing it, giving it up, and allowing it again after a restart.

/** Some systems swallow the chooser without an answer. */
const PICK_MS = 12_000

const INSTALLED = `你现在是用【桌面图标（PWA）】进入的。

安卓系统在 PWA 独立窗口里会拦截「选择文件夹」弹窗，
所以在这里点按钮没有反应（这是系统的限制，不是 App 的问题）。

解决办法（二选一）：
① 用【普通 Chrome 浏览器】打开同一个网址 →
   设置 → 选择下载文件夹 → 选 dj → 完成授权；
② 不选文件夹也能用：下载/缓存走「App 内缓存」
   （歌不丢，只有删掉桌面图标才会清空）。`
const NO_PICKER = `你的浏览器不支持「选择文件夹」
（需要安卓版 Chrome / Edge 打开本站才支持；
当前浏览器只支持 App 内缓存，删掉桌面图标后数据会被系统清空）。

建议：用 Chrome 或 Edge 打开本站再试。`
const PLAIN_HTTP = `当前是用局域网 http 地址打开的，系统不允许网页选择文件夹。
请用 Chrome 或 Edge 打开本站的公网 https 地址（例如经内网穿透得到的），
再点一次「选择下载文件夹」。`

declare global {
  interface Window {
    showDirectoryPicker?(options: { mode: 'readwrite' }): Promise<FileSystemDirectoryHandle>
  }
}

async function _pickDir() {
  if (isStandalone && _isAndroid) return void _zvDialog('📁 PWA 里选文件夹被系统限制', INSTALLED)
  if (!window.showDirectoryPicker) {
    _zvDialog('⚠️ 无法选择文件夹', isSecureContext ? NO_PICKER : PLAIN_HTTP)
    return setStatus('⚠️ 请用 Chrome/Edge 或 https 地址打开后再选文件夹；暂用 App 内缓存')
  }
  let timer = 0
  const late = new Promise<never>((_, reject) => {
    // While the chooser is open the page has lost the focus.
    const check = () => document.hasFocus() && reject(new DOMException('', 'TimeoutError'))
    timer = window.setTimeout(check, PICK_MS)
  })
  try {
    const before = _dirHandle
    const handle = await Promise.race([window.showDirectoryPicker({ mode: 'readwrite' }), late])
    await chooseFolder(handle)
    if (!(await folderAllowed(true))) {
      if (before) await chooseFolder(before)
      else await forgetFolder()
      return setStatus('⚠️ 未授予读写权限，已用 App 内缓存')
    }
    await _plRestoreLibrary()
    setStatus(`📁 已选择文件夹：${handle.name}（下载/缓存完成的歌会写进去）`)
  } catch (error) {
    const { name, message } = error as Error
    if (name !== 'AbortError') tellFailed(name === 'TimeoutError', message) // else the user has changed their mind
  } finally {
    clearTimeout(timer)
  }
}

function tellFailed(late: boolean, why: string) {
  const text = late
    ? '文件夹选择器没有弹出——你的浏览器/系统把选择框拦截了。\n建议：用安卓版 Chrome 或 Edge 打开本站再点「选择下载文件夹」。'
    : `选择文件夹失败：${why}\n\n建议：用安卓版 Chrome 或 Edge 打开本站再试；\n或用 App 内缓存（已缓存的歌不丢，删掉桌面图标才会被清空）。`
  _zvDialog('⚠️ 选择文件夹未成功', text)
  setStatus(`⚠️ ${text.replace(/\n+/g, ' ')}`)
}

async function clear() {
  await forgetFolder()
  setStatus('✕ 已取消文件夹，下载回到 App 内缓存（删掉网页会丢）')
}

/** Its songs can be read again once the user allows it. */
async function allow() {
  if (!(await folderAllowed(true))) return setStatus('⚠️ 未授予读写权限，已用 App 内缓存')
  await refreshFolder()
  setStatus(`📁 文件夹可以使用：${_dirHandle?.name ?? ''}`)
}

export function startFolderRows() {
  if (_isIOS) return
  const shown = () => !!_dirHandle
  const changed = [folderChanged]
  openRow('folderPickBtn', { open: _pickDir })
  openRow('folderPathRow', { open: allow, text: () => _dirHandle?.name ?? '', shown, changed })
  openRow('folderClearBtn', { open: clear, shown, changed })
  const name = part('#folderPickBtn span')
  folderChanged.on(() => {
    name.textContent = _dirHandle ? '📁 更换文件夹' : '📁 选择下载文件夹'
  })
}
