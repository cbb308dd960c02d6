import { features } from '../audio/features'
import { lerp } from '../core/text'
import { _specCfg } from '../spectrum/config'
import { t } from './frame'

/** Where a palette begins on the colour wheel, and how much of it it takes, in degrees. */
interface ColorPalette {
  base(): number
  span(): number
}

const loudness = () => Math.min(1, features.level / 1.6)
const fixed = (base: number, span: number): ColorPalette => ({ base: () => base, span: () => span })

/** Quiet music is cold and takes the whole wheel; loud music is red; pure treble pushes back to the cold. */
const rainbow: ColorPalette = {
  base() {
    const loud = loudness()
    return lerp(220, 0, loud) - features.purity * 45 * Math.max(0, loud - 0.15) + t * 8
  },
  span: () => lerp(360, 130, loudness()),
}

const COLOR_PALETTES = new Map<string, ColorPalette>([
  ['rainbow', rainbow],
  ['neon', fixed(270, 80)],
  ['fire', fixed(0, 60)],
  ['aurora', fixed(130, 80)],
  ['gold', fixed(320, 60)],
])
const chosen = () => COLOR_PALETTES.get(_specCfg.palette) ?? rainbow

export const hueBase = () => chosen().base() % 360
export const hueSpan = () => chosen().span()
