import { startDesktopLive } from './desktop'
import { startLiveHub } from './hub'
import { startLiveRoom } from './room'

export const liveStarts = {
  startLiveRoom,
  startLiveHub,
  startDesktopLive,
}
