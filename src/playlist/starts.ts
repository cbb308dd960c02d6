import { startLibraryRows } from './facts/library_rows'
import { startSongInfo } from './song_info/song_info'
import { startBall } from './ball/ball'
import { startSearchBar } from './find/search_bar'
import { startSongText } from './find/song_text'
import { startImport } from './import/import'
import { startLibraryBox } from './library_box/library_box'
import { startLibrarySheet } from './library_sheet/library_sheet'
import { startUpload } from './library_sheet/upload'
import { startRail } from './letters/rail'
import { startListKeys } from './list_keys'
import { startListState } from './list_state'
import { startMiniBar } from './mini_bar/mini_bar'
import { startDrag } from './order/drag'
import { _plMoveBarInit } from './order/move_bar'
import { startMixCard } from './mix_card/mix_card'
import { startMixControls } from './mix_controls/mix_controls'
import { startMixTips } from './mix_controls/mix_tips'
import { startNewNames } from './new_names'
import { startNowPill } from './now_pill/now_pill'
import { startPanel } from './panel/panel'
import { startPlayingRow } from './playing_row'
import { startRender } from './render'
import { startRowMenu } from './row_menu/row_menu'
import { startRowLengths } from './row_lengths'
import { startSelect } from './select/select'
import { _plSwipeInit } from './tabs/pager'
import { startTabs } from './tabs/tabs'
import { startThumb } from './thumb'
import { startViews } from './views'
import { startVolumeBar } from './volume_bar/volume_bar'

export const playlistStarts = {
  startImport,
  startListState,
  startViews,
  startSongText,
  startNewNames, // before the list is drawn: an opened one has its songs in their places
  startRender,
  startPlayingRow,
  startRowLengths,
  startSelect,
  _plMoveBarInit,
  startDrag,
  startListKeys,
  startTabs,
  _plSwipeInit,
  startPanel,
  startSongInfo,
  startLibraryRows,
  startRowMenu,
  startRail,
  startThumb,
  startNowPill,
  startSearchBar,
  startBall,
  startMiniBar,
  startMixCard,
  startMixControls,
  startMixTips,
  startLibrarySheet,
  startUpload,
  startLibraryBox,
  startVolumeBar,
}
