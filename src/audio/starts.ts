import { startLink } from './link'
import { startAudioContext } from './context'
import { startElement } from './element'
import { startEq } from './eq'
import { startLoudness } from './loudness'
import { startOutput } from './output'
import { startPeq } from './peq'
import { startSpectrumMode } from './spectrum_mode'
import { startStandby } from './standby'

export const audioStarts = {
  startElement,
  startEq,
  startPeq,
  startLoudness,
  startOutput,
  startLink,
  startAudioContext,
  startStandby,
  startSpectrumMode,
}
