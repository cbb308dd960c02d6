import { startSpectrumConfig } from './config'
import { startFrameSource } from './frame_source'
import { startSpectrumRemote } from './remote_tables'
import { startSpectrumSwitch } from './switch'
import { startSpectrumTables } from './tables'
import { startTempo } from './tempo'

export const spectrumStarts = {
  startSpectrumConfig,
  startSpectrumSwitch,
  startSpectrumTables,
  startSpectrumRemote,
  startTempo,
  startFrameSource,
}
