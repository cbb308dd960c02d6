import { setText } from '../../core/controls'
import { addLayer, layerOpen, layerOpened } from '../../core/layers'
import { _setSetStrip } from '../../core/layout/layout'
import { copyOf, part } from '../../core/markup'
import { setStatus } from '../../core/status/status'
import {
  _specModAll,
  _specModBuiltin,
  _specModCurrentPack,
  chooseSpecMod,
  specModChanged,
} from '../../skins/spectrum_mods'
import { type Drawer, makeDrawer } from '../drawer/drawer'

let drawer: Drawer | undefined

/** Opens or closes the sheet with the mods of the wave, over the skin page. */
export function _scModSet(open: boolean, fromX?: number) {
  _setSetStrip(open || layerOpen('skinPanel'), true)
  document.body.classList.toggle('mod-open', open)
  if (!open) return drawer?.close(fromX)
  paint()
  drawer?.open()
  layerOpened('scModSheet')
}

function paint() {
  const current = _specModCurrentPack()
  setText(part('#scModName'), current.name)
  part('#scModList').replaceChildren(
    ...[_specModBuiltin(), ..._specModAll()].map((pack) => {
      const option = copyOf('skinParts', '.sk-preset')
      part('span', option).textContent = pack.name
      option.dataset.pal = String(pack.config?.palette ?? 'rainbow')
      option.classList.toggle('on', pack.id === current.id)
      option.setAttribute('aria-pressed', String(pack.id === current.id))
      option.onclick = () => {
        chooseSpecMod(pack)
        part<HTMLElement>('#scModList .on').focus({ preventScroll: true }) // the list was made anew
        setStatus(`✅ 已切换音浪 Mod：「${pack.name}」`)
      }
      return option
    }),
  )
}

export function startModSheet() {
  drawer = makeDrawer(part('#scModSheet'))
  const close = (fromX?: number) => _scModSet(false, fromX)
  addLayer('scModSheet', { back: close, escape: () => close(), outside: () => close() })
  part('#scModOpen').onclick = () => _scModSet(true)
  part('#scModBack').onclick = () => close()
  specModChanged.on(paint)
  paint()
}
