import { part } from '../../core/markup'
import { _plModeBtnClick, _plNext, _plPrev } from '../../playback/transport'
import { likesChanged, listChanged, playModeChanged, songStarted } from '../../songs/events'
import { _plIsLiked, _plToggleLike } from '../../songs/favourites'
import { currentItem, playMode } from '../../songs/list'
import { PP_SVG_LOOP, PP_SVG_ONE, PP_SVG_SHUFFLE } from './mode_icons'
import { startPlayButton } from './play_button'
import { startSeekBar } from './seek_bar'

// What stands beneath the list, and the mode above it.

const MODES = {
  loop: [PP_SVG_LOOP, '列表循环中（点一下切换为随机播放）'],
  shuffle: [PP_SVG_SHUFFLE, '随机播放中（一轮不重复，点一下切单曲循环）'],
  one: [PP_SVG_ONE, '单曲循环中（点一下切回列表循环）'],
} as const

/** Paints the mode button. */
function _plModeUi() {
  const button = part('#ppMode')
  const [icon, title] = MODES[playMode()]
  button.innerHTML = icon
  button.title = title
  button.classList.toggle('on', playMode() !== 'loop')
}

/** Paints the heart of the current song. */
function _plUpdateHeart() {
  const button = part('#ppLike')
  const item = currentItem()
  const liked = !!item && _plIsLiked(item)
  button.classList.toggle('liked', liked)
  button.setAttribute('aria-pressed', String(liked))
  button.title = liked ? '已喜欢（再点取消）' : '加入我喜欢的'
}

export function startControls() {
  startSeekBar()
  startPlayButton()
  // Called with their own arguments: the click is none of them.
  part('#ppNext').onclick = () => _plNext(true)
  part('#ppPrev').onclick = () => _plPrev(true, true)
  part('#ppLike').onclick = () => _plToggleLike()
  part('#ppMode').onclick = _plModeBtnClick
  playModeChanged.on(_plModeUi)
  for (const event of [songStarted, listChanged, likesChanged]) event.on(() => _plUpdateHeart())
  _plModeUi()
  _plUpdateHeart()
}
