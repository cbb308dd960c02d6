import { loadScript } from '../core/load_script'
import { part } from '../core/markup'
import { lanUrl } from './relay'
import { relayPage } from './service'

declare global {
  interface Window {
    zvQrCode?: typeof import('uqr').renderSVG
  }
}

/** Draws the address where a phone can watch. A box that shows it already stays as it is. */
export async function drawLiveQr(id: 'liveQr' | 'partyQr') {
  const box = part(`#${id}`)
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
