import { startDesktopLive } from './desktop'
import { startLiveHub } from './hub'
import { startLiveInfo } from './info'
import { startLiteMode } from './lite'
import { startPhoneLive } from './phone'
import { startLiveQr } from './qr'
import { startLiveRoom } from './room'

export const liveStarts = {
  startLiveQr,
  startLiveRoom,
  startLiveHub,
  startDesktopLive,
  startPhoneLive,
  startLiveInfo,
  startLiteMode,
}
