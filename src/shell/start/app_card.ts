import { _copyText } from '../../core/clipboard'
import { part } from '../../core/markup'
import { _isAndroid, inAppShell, isStandalone } from '../../core/platform/platform'
import { _runLogBase } from '../../core/runlog/runlog'
import { setStatus } from '../../core/status/status'
import { store, stored } from '../../core/store'

const KEY = 'zvDjAppGate'

/** Some phones open the new tab and load nothing: then the address is at hand. */
function linkToApp(link: HTMLAnchorElement) {
  link.href = `${_runLogBase()}/dj/apk`
  link.onclick = async () => {
    const copied = await _copyText(link.href)
    setStatus(`正在直连下载（约 4.4MB）${copied ? '；若没开始，地址已复制，粘贴到浏览器地址栏即可' : ''}`)
  }
}

/** The server hands out the phone app: whoever could use it learns where to get it. */
export function offerApp() {
  if (!_isAndroid || inAppShell) return
  const link = part<HTMLAnchorElement>('#abtDlApk')
  link.hidden = false
  linkToApp(link)
  // Pages from a file start without asking, and are asked over the running player.
  if (location.protocol.startsWith('http') || isStandalone || stored(KEY) === '1') return
  const card = part('#djAppGate')
  card.classList.add('show')
  const download = part<HTMLAnchorElement>('#dgDl')
  linkToApp(download)
  for (const choice of [download, part('#dgUse')])
    choice.addEventListener('click', () => {
      card.classList.remove('show')
      store(KEY, '1')
    })
}
