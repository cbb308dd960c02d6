import { _copyText } from '../../core/clipboard'
import { _isAndroid, inPhoneApp, isStandalone } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { store, stored } from '../../core/store'
import { APK_URL } from '../../settings'

const KEY = 'zvDjAppGate'

/** Some phones open the new tab and load nothing: then the address is at hand. */
export function linkToApp(link: HTMLAnchorElement) {
  link.href = APK_URL
  link.onclick = async () => {
    const copied = await _copyText(APK_URL)
    setStatus(`正在直连下载（约 4.4MB）${copied ? '；若没开始，地址已复制，粘贴到浏览器地址栏即可' : ''}`)
  }
}

/** Pages that start without asking (opened from a file, for one) offer the app over the running player. */
export function startAppCard() {
  const card = document.getElementById('djAppGate')
  const answered = stored(KEY) === '1' || card?.hasAttribute('data-answered')
  if (!card || answered || !_isAndroid || isStandalone || inPhoneApp) return
  card.classList.add('show')
  const [download, use] = ['dgDl', 'dgUse'].map((id) => document.getElementById(id) as HTMLAnchorElement)
  if (download) linkToApp(download)
  for (const link of [download, use])
    link?.addEventListener('click', () => {
      card.classList.remove('show')
      store(KEY, '1')
    })
}
