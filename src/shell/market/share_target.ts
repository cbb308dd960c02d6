import { setStatus } from '../../core/status/status'
import { restoring } from '../../playback/going_on/interrupted'
import { importModText } from '../../skins/documents/mod_text'
import { _plLibReady } from '../../storage/library_ready'

/** What another app has shared into the player: the service worker keeps it and opens the page with `?shared=1`. */
export async function startShareTarget() {
  if (new URLSearchParams(location.search).get('shared') !== '1' || !('caches' in window)) return
  try {
    const kept = await caches.open('zv-share')
    const found = await kept.match('/_share_pending')
    if (found) await kept.delete('/_share_pending').catch(() => {})
    const text = (await found?.text()) ?? ''
    // A reload must not look for it again.
    history.replaceState(history.state, '', location.pathname)
    if (!text.trim()) return
    // The start may still be bringing back older looks than this one, and has its own word about the last song.
    await _plLibReady
    await restoring
    importModText(text)
  } catch (error) {
    setStatus(`⚠ 分享导入失败：${(error as Error).message}`)
  }
}
