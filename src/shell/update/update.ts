import { part } from '../../core/markup'
import { pageShown } from '../../core/page_life'
import { hidePanel, showPanel } from '../../core/panel'
import { inPhoneApp } from '../../core/platform/platform'
import { _apiBaseSafe, API_BASE } from '../../core/server/api_base'
import { ask, serverAt } from '../../core/server/ask'
import { setStatus } from '../../core/status/status'
import { isPackaged } from '../../platform/record'
import { isPlaying } from '../../playback/fades'
import { resumeAfterUpdate } from '../../playback/going_on/auto_resume'
import { aboutButton } from './about_button'
import { _hotCap, hotUpdate, installPackage } from './shell_update'
import { _verNewer } from './version'

// A new release can lie unseen behind the service worker, its cache and the browser's own. So the page asks its server:
//
//   5 s after the start, and whenever it comes back ──► bar: "一键更新" ─┐
//   "检查更新" on the page about the program ────────────────────────────┴► _updateGo
//
// App shells carry the page's files themselves and fetch the new ones (shell_update).

const START_MS = 5000
const BACK_MS = 1200
const RELOAD_MS = 400
const WORKER_MS = 1000
const PATIENCE_MS = 20_000
/** What other apps have shared and nobody has taken yet. */
const SHARED = 'zv-share'
const FAILED = '检查更新失败（网络不通？）'

/** The user does not want this one now. */
let _updDismissed: string | null = null

const bar = () => part('#updateBar')

async function serverVersion() {
  const { ok, value } = await ask(serverAt(API_BASE), 'GET /api/health')
  return ok ? String(value?.version ?? '') : null
}

async function _autoCheckUpdate() {
  const latest = await serverVersion().catch(() => null)
  if (!latest || latest === _updDismissed || !_verNewer(latest, VERSION)) return
  part('#updMsg').textContent = `发现新版本 ${latest}（当前 ${VERSION}）`
  showPanel(bar())
}

async function dismiss() {
  hidePanel(bar())
  _updDismissed = await serverVersion().catch(() => _updDismissed)
}

/** The whole text, from the server and from no cache. */
async function fresh(address: string) {
  const reply = await fetch(address, { cache: 'reload', signal: AbortSignal.timeout(PATIENCE_MS) })
  if (!reply.ok) throw new Error(`HTTP ${reply.status}`)
  return reply.text()
}

const indexOf = (base: string) => `${base}index.html?t=${Date.now()}`
/** The release that a start page loads. A hotel's login page has none, and must cost nobody the player that is here. */
function tagIn(index: string) {
  const tag = /\bapp(?:\.js)?\?v=([\w.-]+)/.exec(index)?.[1]
  if (!tag) throw new Error('not the start page')
  return tag
}

async function _checkUpdate() {
  if (aboutButton.busy) return
  const shell = isPackaged(navigator, location.protocol)
  aboutButton.wait('检查中…')
  setStatus('正在检查更新…')
  if (shell && _hotCap()) {
    try {
      hotUpdate()
    } catch (error) {
      setStatus(`检查更新失败：${error instanceof Error ? error.message : error}`)
      aboutButton.reset()
    }
    return
  }
  try {
    const tag = tagIn(await fresh(indexOf(shell ? `${_apiBaseSafe()}/` : './')))
    if (tag === VERSION) {
      setStatus(`已是最新版本 ${VERSION}`)
      aboutButton.reset()
    } else if (shell) {
      setStatus(`发现新版本 ${tag}，点击立即更新`)
      aboutButton.offer('立即更新', installPackage)
    } else await _updateGo(tag)
  } catch {
    setStatus(FAILED)
    aboutButton.reset()
  }
}

export async function _updateGo(latest = '') {
  if (inPhoneApp || (_hotCap() && isPackaged(navigator, location.protocol))) {
    try {
      if (!_hotCap()) return installPackage()
      setStatus('正在更新…')
      hotUpdate()
    } catch {
      installPackage()
    }
    return
  }
  setStatus(`⬆ 正在更新到 ${latest || '最新版'} …`)
  try {
    // The new release is here before anything of the old one goes.
    const tag = tagIn(await fresh(indexOf('./')))
    await fresh(`./app.js?v=${tag}&t=${Date.now()}`)
  } catch {
    setStatus(FAILED)
    aboutButton.reset()
    return
  }
  const workers = (await navigator.serviceWorker?.getRegistrations().catch(() => [])) ?? []
  // One that is just being replaced keeps its answer for itself. Without its cache it fetches the new release too.
  const gone = Promise.allSettled(workers.map((worker) => worker.unregister()))
  await Promise.race([gone, new Promise((late) => setTimeout(late, WORKER_MS))])
  try {
    for (const name of await caches.keys()) if (name !== SHARED) await caches.delete(name)
  } catch {}
  if (isPlaying()) resumeAfterUpdate()
  setTimeout(() => location.replace(`./index.html?fresh=${Date.now()}`), RELOAD_MS)
}

export function startUpdate() {
  _updDismissed = null
  aboutButton.start(_checkUpdate)
  part('#updGo').onclick = () => {
    hidePanel(bar())
    void _updateGo()
  }
  part('#updClose').onclick = dismiss
  setTimeout(_autoCheckUpdate, START_MS)
  pageShown.on(() => setTimeout(_autoCheckUpdate, BACK_MS))
}
