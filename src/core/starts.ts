import { startLeaving } from './db/leaving'
import { startDoubleTap } from './double_tap'
import { startDebug } from './debug'
import { startHeartbeat } from './diagnostics/heartbeat'
import { startDiagnostics } from './diagnostics/snapshot'
import { startLayout } from './layout/layout'
import { startViewportRecord } from './layout/viewport_record'
import { startLostRelease } from './lost_release'
import { startPageLife } from './page_life'
import { startPlatform } from './platform/platform'
import { startPinyin } from './pinyin/pinyin'
import { startBreadcrumbs } from './runlog/breadcrumbs'
import { startJankProbe } from './runlog/jank'
import { startRunLog } from './runlog/runlog'
import { startAccount } from './server/account'
import { startApiBase } from './server/api_base'
import { startWhose } from './server/whose'
import { startTvZoom } from './platform/tv_zoom'
import { startSliders } from './slide'
import { startStatus } from './status/status'
import { startTrials } from './trial'

export const coreStarts = {
  startPageLife,
  startDoubleTap, // before whoever hears of taps
  startLostRelease,
  startLeaving,
  startRunLog, // whatever fails later is found in it
  startBreadcrumbs,
  startJankProbe,
  startDebug,
  startHeartbeat,
  startDiagnostics,
  startApiBase,
  startAccount, // after the address: a login belongs to one
  startWhose,
  startPlatform, // the classes that layout and styles go by
  startTvZoom,
  startStatus,
  startLayout,
  startViewportRecord,
  startSliders,
  startPinyin,
  startTrials,
}
