import { renderSVG } from 'uqr'

window.zvQrCode = renderSVG
