import { startSkinConfig } from './skin_config'
import { startSpectrumForms } from './spectrum_forms'
import { startWaveStyles } from './wave_styles/wave_styles'

export const skinsStarts = {
  startSkinConfig,
  startSpectrumForms,
  startWaveStyles,
}
