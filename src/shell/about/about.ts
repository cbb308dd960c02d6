import { _copyText } from '../../core/clipboard'
import { _dbgSpecOn, setDebug } from '../../core/debug'
import { addLayer } from '../../core/layers'
import { part } from '../../core/markup'
import { isShown, panelGone } from '../../core/panel'
import { _CAR_MODE, _isAndroid, inAppShell, inPhoneApp } from '../../core/platform/platform'
import { setStatus } from '../../core/status/status'
import { isOwnMachine } from '../../online/same_machine'
import { isPlaceholder, PUBLIC_ENTRY, SITE_HOST } from '../../settings'
import { type Drawer, makeDrawer } from '../drawer/drawer'
import { setSettings } from '../settings/settings'

let drawer: Drawer | undefined

/** Opens or closes the page about the program; the settings stay open beneath it. */
export function setAbout(open: boolean, fromX?: number) {
  document.body.classList.toggle('about-open', open)
  if (open) showWhatIsThere()
  if (open) drawer?.open()
  else drawer?.close(fromX)
}
/** A line that tells of a feature is there with the feature's row in the settings. */
function showWhatIsThere() {
  for (const line of part('#aboutPanel').querySelectorAll<HTMLElement>('[data-row]'))
    line.hidden = part(`#${line.dataset.row}`).hidden
}

export const _finishAboutClose = () => panelGone(part('#aboutPanel'))

export function startAbout() {
  const el = part('#aboutPanel')
  drawer = makeDrawer(el)
  const oneBack = (fromX?: number) => {
    setAbout(false, fromX)
    setSettings(true)
  }
  const toMain = () => {
    setAbout(false)
    setSettings(false)
  }
  addLayer('aboutPanel', {
    back: oneBack,
    follows: () => el,
    escape: toMain,
    outside: () => setAbout(false),
  })
  const row = part('#aboutBtn')
  row.hidden = false
  row.onclick = () => setAbout(!isShown(el))
  part('#aboutBack').onclick = () => oneBack()
  part('#aboutClose').onclick = toMain

  if (_CAR_MODE)
    for (const dt of el.querySelectorAll<HTMLElement>('[data-car]')) dt.textContent = dt.dataset.car ?? ''
  const here = inPhoneApp ? 'app' : _isAndroid && !inAppShell ? 'browser' : ''
  for (const line of el.querySelectorAll<HTMLElement>('[data-on]')) line.hidden = line.dataset.on !== here
  part('#abtShare').onclick = share
  part('.abt-share', el).hidden = !_shareUrl()
  const version = part('.abt-ver', el)
  version.textContent = VERSION
  version.onclick = countTaps(5, toggleDebug)
}

/** Runs `act` at the last of so many taps, none more than 1.2 s after the one before. */
function countTaps(wanted: number, act: () => void) {
  let taps = 0
  let timer = 0
  return () => {
    clearTimeout(timer)
    taps += 1
    timer = window.setTimeout(() => {
      taps = 0
    }, 1200)
    if (taps < wanted) return
    taps = 0
    act()
  }
}

function toggleDebug() {
  setDebug(!_dbgSpecOn)
  for (const id of ['specDbgStrip', 'bcStrip']) {
    const strip = document.getElementById(id)
    if (!strip) continue
    if (!_dbgSpecOn) strip.textContent = ''
    strip.hidden = !_dbgSpecOn
  }
  setStatus(_dbgSpecOn ? '🔬 频谱诊断已开启：播放云端歌，左上角诊断条将显示链路状态' : '🔬 频谱诊断已关闭')
}

/** The address that opens the player for someone else; '' when there is none. An installation whose owner has set no
 *  public one is reached at its own, except by the name that means this machine. */
function _shareUrl() {
  const { hostname, origin, protocol } = location
  if (hostname === SITE_HOST || hostname.endsWith(`.${SITE_HOST}`)) return `${origin}/`
  if (!isPlaceholder(PUBLIC_ENTRY)) return PUBLIC_ENTRY
  return protocol.startsWith('http') && !isOwnMachine() ? `${origin}/` : ''
}

async function share() {
  const address = _shareUrl()
  const copied = await _copyText(address)
  part('#abtShareTip').textContent = copied ? `已复制 ${address}` : address
  setStatus(copied ? '网址已复制，发给朋友即可打开' : `复制失败，网址：${address}`)
}
