import { clamp } from '../../core/text'

// The hue slider's arithmetic. It gives colours of one saturation and lightness, which all stand out from the picture.
const SATURATION = 0.85
const LIGHTNESS = 0.65

/** A colour that the browser's own chooser takes; white for any other text. */
export const asHex = (text: string) => (/^#[\da-f]{6}$/i.test(text) ? text : '#ffffff')

/** 0 for white, black and grey, and for what is no colour. */
export function _hexToHue(text: string) {
  const hex = /^#?([\da-f]{6})$/i.exec(text.trim())?.[1]
  if (!hex) return 0
  const [r = 0, g = 0, b = 0] = [0, 2, 4].map((at) => Number.parseInt(hex.slice(at, at + 2), 16))
  const max = Math.max(r, g, b)
  const range = max - Math.min(r, g, b)
  if (!range) return 0
  const sixth = max === r ? ((g - b) / range) % 6 : max === g ? (b - r) / range + 2 : (r - g) / range + 4
  return Math.round(sixth * 60 + (sixth < 0 ? 360 : 0))
}

export function _hueToHex(hue: number) {
  const chroma = (1 - Math.abs(2 * LIGHTNESS - 1)) * SATURATION
  const channel = (offset: number) => {
    const share = clamp(2 - Math.abs(((hue / 60 + offset) % 6) - 2), 0, 1)
    return LIGHTNESS - chroma / 2 + chroma * share
  }
  // Each channel is full for a third of the wheel, and rises and falls over a sixth on either side.
  return `#${[2, 0, 4]
    .map((offset) =>
      Math.round(channel(offset) * 255)
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`
}
