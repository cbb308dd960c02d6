import { _zvDialog } from '../../core/dialog/dialog'
import { setStatus } from '../../core/status/status'
import { restoring } from '../../playback/going_on/interrupted'
import { readModText } from '../../skins/documents/mod_text'
import { _plLibReady } from '../../storage/library_ready'

/** What another app has shared into the player: the service worker keeps it and opens the page with `?shared=1`. Any
 *  website can do that too, so the user is asked. */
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
    const { name, isWave, take } = readModText(text)
    const look = `${isWave ? '频谱' : '皮肤'}「${name || '无名'}」`
    _zvDialog(
      '收到一份分享',
      `要使用${look}吗？\n它来自另一个应用或网页，不是你自己分享的就不要用。`,
      ['使用', '不用'],
      [take],
      { careful: true },
    )
  } catch (error) {
    setStatus(`⚠ 分享导入失败：${(error as Error).message}`)
  }
}
