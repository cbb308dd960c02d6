import { startSkinBackground } from './background'
import { startCoverTheme } from './cover_theme'
import { startSkinPacks } from './packs'
import { startSkinConfig } from './skin_config'
import { startSpecMods } from './spectrum_mods'
import { startSpectrumForms } from './spectrum_forms'
import { startTakenOff } from './taken_off'
import { startWaveStyles } from './wave_styles/wave_styles'

export const skinsStarts = {
  startSkinConfig,
  startSkinPacks, // before the forms: a pack may bring the one that is chosen
  startSpectrumForms,
  startSpecMods,
  startTakenOff, // before the photo: it waits for the judgement
  startSkinBackground,
  startCoverTheme,
  startWaveStyles,
}
