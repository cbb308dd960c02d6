import { startDesktopLive } from './desktop'
import { startLiveHub } from './hub'
import { startLiveInfo } from './info'
import { startLiteMode } from './lite'
import { startPhoneLive } from './phone'
import { startLiveRoom } from './room'

export const liveStarts = {
  startLiveRoom,
  startLiveHub,
  startDesktopLive,
  startPhoneLive,
  startLiveInfo,
  startLiteMode,
}
