import { loadScript } from '../core/load_script'
import { part } from '../core/markup'
import { hasRemote } from '../core/platform/platform'
import { isHost } from './host'
import { lanUrl } from './relay'
import { relayPage } from './service'

declare global {
  interface Window {
    zvQrCode?: typeof import('uqr').renderSVG
    /** For shells. */
    __zvQrLive: typeof drawLiveQr
    __zvQrParty: typeof drawPartyQr
  }
}

/** Computers that can broadcast show the code beside the switch, televisions and cars while they wait. */
export const drawLiveQr = () => void (isHost() && draw(part('#liveQr')))
export const drawPartyQr = () => void (hasRemote && draw(part('#partyQr')))

/** Draws the address where a phone can watch. A box that shows it already stays as it is. */
async function draw(box: HTMLElement) {
  const text = lanUrl || relayPage()
  if (box.dataset.qr === text) return
  try {
    await loadScript('vendor/qr_code.js')
  } catch {
    return // the next opening tries again
  }
  const svg = window.zvQrCode?.(text, {
    ecc: 'M',
    border: 0,
    pixelSize: 8,
    blackColor: '#0b1020',
    whiteColor: '#ffffff',
  })
  if (!svg) return
  const image = new Image()
  image.alt = text
  image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`
  box.replaceChildren(image)
  box.dataset.qr = text
}

export function startLiveQr() {
  Object.assign(window, { __zvQrLive: drawLiveQr, __zvQrParty: drawPartyQr })
}
