import { startLink } from './link'
import { startAudioContext } from './context'
import { startElement } from './element'
import { startEq } from './eq'
import { startLoudness } from './loudness'
import { startNight } from './night'
import { startOutput } from './output'
import { startPeq } from './peq'
import { startSpectrumMode } from './spectrum_mode'
import { startStandby } from './standby'

export const audioStarts = {
  startElement,
  startEq,
  startPeq,
  startNight,
  startLoudness,
  startOutput,
  startLink,
  startAudioContext,
  startStandby,
  startSpectrumMode,
}
