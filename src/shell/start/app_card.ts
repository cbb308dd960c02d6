import { _isAndroid, inPhoneApp, isStandalone } from '../../core/platform/platform'
import { store, stored } from '../../core/store'
import { APK_URL } from '../../settings'

const KEY = 'zvDjAppGate'

/** Pages that start without asking (opened from a file, for one) offer the app over the running player. */
export function startAppCard() {
  const card = document.getElementById('djAppGate')
  const answered = stored(KEY) === '1' || card?.hasAttribute('data-answered')
  if (!card || answered || !_isAndroid || isStandalone || inPhoneApp) return
  card.classList.add('show')
  const [download, use] = ['dgDl', 'dgUse'].map((id) => document.getElementById(id) as HTMLAnchorElement)
  if (download) download.href = APK_URL
  for (const link of [download, use])
    link?.addEventListener('click', () => {
      card.classList.remove('show')
      store(KEY, '1')
    })
}
