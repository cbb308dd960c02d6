import { _diagError, _runtimeHealth } from '../../core/diagnostics/runtime'
import { inAppShell, inDesktopShell } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { store, stored } from '../../core/store'
import { _verNewer } from '../update/version'
import { offerApp } from './app_card'

/** Says once after an update that there was one. */
export function startVersionNotice() {
  const last = stored('zv_appver')
  if (last && last !== VERSION)
    setTimeout(() => setStatus(`⬤ 已更新 ${VERSION}：如功能异常请彻底关闭应用后重开`), 2000)
  store('zv_appver', VERSION)
}

/** Compares the page with its server. Shells carry their own page, which may rightly be newer. */
export function startVersionCheck() {
  setTimeout(async () => {
    const { version, phoneApp } = (await _runtimeHealth()) ?? {}
    if (phoneApp) offerApp()
    const line = document.getElementById('abtSrv')
    if (line) line.textContent = `${version ? `服务器 ${version}` : '服务器未响应'} @ ${location.host}`
    if (!version || version === VERSION || inAppShell || inDesktopShell) return
    _diagError(`version mismatch client=${VERSION} service=${version}`)
    // A newer one is offered instead.
    if (!_verNewer(version, VERSION))
      setStatus(`⚠️ 前后端版本不一致：客户端 ${VERSION}，服务器 ${version}，请刷新/重启服务`)
  }, 1200)
}
