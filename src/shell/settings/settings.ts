import { addLayer, askLayer } from '../../core/layers'
import { part } from '../../core/markup'
import { isShown, panelGone } from '../../core/panel'
import { storedJson, storeJson } from '../../core/store'
import { isRecord } from '../../core/text'
import { type Drawer, makeDrawer } from '../drawer/drawer'
import { startScrollGuard } from './scroll_guard'

let drawer: Drawer | undefined
const gear = () => document.getElementById('settingsBtn')

/** Opens or closes the settings. `fromX`: where a swipe let go of the drawer. */
export function setSettings(open: boolean, fromX?: number) {
  if (!drawer) return
  const { el } = drawer
  // Whoever comes back from a page over the settings finds them as they were.
  if (open && settingsOpen()) return
  el.classList.remove('live')
  gear()?.classList.toggle('active', open)
  gear()?.setAttribute('aria-expanded', String(open))
  if (!open) {
    if (el.matches('.show, .closing')) drawer.close(fromX)
    else settingsGone()
    return
  }
  askLayer('playerPanel', 'giveWay')
  drawer.open()
  part('.sheetScroll', el).scrollTop = 0
  document.body.classList.add('settings-open')
  _setFadeSync()
}
export const _finishSettingsClose = () => panelGone(part('#settingsPanel'))
export const settingsOpen = () => !!drawer && isShown(drawer.el)

const settingsGone = () => document.body.classList.remove('settings-open')

/** The list fades out beneath the heading once it is scrolled. */
function _setFadeSync() {
  if (!drawer || !settingsOpen()) return // measuring a closed drawer would hold up whoever closes it
  const fade = part('#setFadeTop')
  const top = part('.head', drawer.el).offsetHeight
  const scrolled = part('.sheetScroll', drawer.el).scrollTop > 8
  fade.style.top = `${top}px`
  fade.classList.toggle('show', scrolled)
}

export function startSettings() {
  const el = part('#settingsPanel')
  drawer = makeDrawer(el, settingsGone)
  addLayer('settingsPanel', {
    back: (fromX) => setSettings(false, fromX),
    follows: () => el,
    escape: () => setSettings(false),
    outside: () => setSettings(false),
    giveWay: () => setSettings(false),
  })

  part('#settingsBtn').onclick = () => setSettings(!settingsOpen())
  part('#settingsClose').onclick = () => setSettings(false)
  part('#setMask').onclick = () => setSettings(false)
  part('.sheetScroll', el).addEventListener('scroll', _setFadeSync, { passive: true })
  new MutationObserver(_setFadeSync).observe(el, { attributeFilter: ['class'] })
  el.addEventListener('click', onRowTap)

  startScrollGuard()
  startFolds(el)
}

/** A tap anywhere in a row reaches its switch, if that is all the row has. A row that answers taps itself prevents
 *  the click's default. */
function onRowTap(e: MouseEvent) {
  const target = e.target as Element
  const control = ':is(button, a, input, select, textarea):not(.set-go)'
  if (e.defaultPrevented || target.closest(`${control}, label`)) return
  const controls = target.closest('.row')?.querySelectorAll<HTMLElement>(control)
  if (controls?.length === 1 && controls[0]?.matches('[role=switch]')) controls[0].click()
}

const FOLDS = 'zv_setfold'
const readFolds = () => storedJson<Record<string, number>>(FOLDS, {}, isRecord)

function startFolds(el: HTMLElement) {
  const stored = readFolds()
  for (const group of el.querySelectorAll<HTMLElement>('[data-fold]')) {
    const key = group.dataset.fold as string
    const head = part('.set-head', group)
    const fold = (folded: boolean) => {
      group.classList.toggle('folded', folded)
      head.setAttribute('aria-expanded', String(!folded))
    }
    if (key in stored) fold(!!stored[key])
    head.onclick = () => {
      const folded = !group.classList.contains('folded')
      fold(folded)
      // Near the lower edge nothing would seem to happen.
      if (!folded) group.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
      storeJson(FOLDS, { ...readFolds(), [key]: folded ? 1 : 0 })
    }
  }
}
