import { startAbPanel } from './ab_loop/ab_loop'
import { startAbout } from './about/about'
import { startAccountPanel } from './account/account'
import { startBack } from './back'
import { startBackKey } from './back_key'
import { startCovered } from './covered'
import { startChrome } from './chrome/chrome'
import { startNowPlaying } from './chrome/now_playing'
import { startShareTarget } from './market/share_target'
import { startSkinMarket } from './market/skin_market'
import { startEqPanel } from './eq/eq_panel'
import { startPeqPanel } from './eq/peq_panel'
import { startEqShare } from './eq/share'
import { startFullscreen } from './fullscreen'
import { startImmersive } from './immersive'
import { startKeys } from './keys'
import { startMilkPanels } from './milk/milk'
import { startLockEditor } from './lock_editor/lock_editor'
import { startRecogHistory } from './recog_history/recog_history'
import { startPointerFocus } from './pointer_focus'
import { startRemoteFocus } from './remote_focus'
import { startRotation } from './rotation'
import { startFolderRows } from './settings/folder_rows'
import { startLyricRows } from './settings/lyric_rows'
import { startMixRows } from './settings/mix_rows'
import { startRows } from './settings/rows'
import { startSettings } from './settings/settings'
import { startTimeRows } from './settings/time_rows'
import { startSkinPage } from './skin_page/skin_page'
import { startSheetScroll } from './sheet_scroll'
import { startVersionCheck, startVersionNotice } from './start/version_check'
import { startWorkerHook } from './start/worker_hook'
import { startTapOutside } from './tap_outside'
import { startTimerPanel } from './timer/timer'
import { startTvStatus } from './tv/tv_status'
import { startInstall } from './update/install'
import { startShellUpdate } from './update/shell_update'
import { startUpdate } from './update/update'
import { startVisibilityLog } from './start/visibility_log'
import { startWindowBar } from './window_bar/window_bar'

export const shellStarts = {
  startChrome,
  startNowPlaying,
  startImmersive,
  startSettings,
  startRows,
  startFolderRows,
  startLyricRows,
  startTimeRows,
  startMixRows,
  startCovered,
  startLockEditor,
  startRecogHistory,
  startAbPanel,
  startTimerPanel,
  startEqPanel,
  startPeqPanel,
  startEqShare,
  startMilkPanels,
  startSkinPage,
  startSkinMarket,
  startShareTarget, // after whatever shows the looks
  startAbout,
  startAccountPanel,
  startFullscreen,
  startRotation,
  startSheetScroll,
  startBack,
  startBackKey,
  startKeys,
  startPointerFocus,
  startRemoteFocus,
  startTvStatus,
  startVersionNotice,
  startWorkerHook,
  startWindowBar,
  startVersionCheck,
  startUpdate,
  startVisibilityLog,
  startShellUpdate,
  startInstall,
  startTapOutside, // last: whoever opens something with a click has had it
}
