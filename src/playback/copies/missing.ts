import { _zvDialog } from '../../core/dialog/dialog'
import { hooks } from '../../core/hooks'
import { _TOUCH_DEV, opensOffline } from '../../core/platform/platform'
import { _bc } from '../../core/runlog/breadcrumbs'
import { setStatus } from '../../core/status/status'
import { _onlineBaseReady } from '../../online/bases'
import { songUrl } from '../../online/channels'
import { songsTakenOut } from '../../online/state_sync'
import { listChanged } from '../../songs/events'
import { _plRecentKeys, setRecent } from '../../songs/favourites'
import { _plKey } from '../../songs/key'
import { _plIdx, _plItems, type PlaylistItem, setItems } from '../../songs/list'
import { _BIG_LOCAL_MIN, _plBigSize } from '../../storage/big_files'
import { _dirHandle } from '../../storage/folder'
import { saveLibrary } from '../../storage/library_record'
import type { Found } from '../../storage/song_file'
import { setGone, setUnsafe, streamsFrom } from '../../storage/whereabouts'
import { type PlayRequest, stillWanted } from '../request'
import { _plCloudCache } from './download_cache'

// A song's bytes are not where its entry says. The song's library has it, or the user imports it again.

/** True when the song can play from its library; else the user is told what helps. */
export async function findElsewhere(
  item: PlaylistItem,
  found: Found,
  request: PlayRequest,
): Promise<boolean> {
  const { idbKey, lfKey, oid } = item
  const inPrivateStore = !idbKey && !lfKey
  if (found === 'unreadable') {
    setUnsafe(item)
    setStatus('⚠️ 本机文件读取失败，请重新导入这个文件')
    return false
  }
  if (found === 'locked' && !oid) {
    setStatus('📁 浏览器需要你再次允许读取下载文件夹：点这首歌，然后选「允许」')
    return false
  }
  if (found === 'away' && !oid) {
    setStatus(
      `📁 现在读不到文件夹「${_dirHandle?.name}」里的歌：接上它所在的磁盘就能播放；已经删掉的，可以从列表移除`,
    )
    return false
  }
  if (oid) {
    await _onlineBaseReady()
    // The entry stays one of this device's: the next start looks for its bytes again.
    streamsFrom(item, songUrl(item, oid))
    _bc(`hydrate ${found} → online`)
    if (inPrivateStore && found !== 'locked') request.heard = () => storeAgain(item)
    return true
  }
  if (!inPrivateStore) setGone(item, _plBigSize(item) > _BIG_LOCAL_MIN)
  if (!stillWanted(request) || !_plItems.includes(item)) return false
  if (!inPrivateStore) {
    const why = lfKey
      ? '本机数据已损坏（分块缺失）'
      : found === 'empty'
        ? '本机文件是 0 字节（数据已损坏）'
        : '本机文件已不存在'
    setStatus(`⚠️ ${why}，请重新导入这个文件`)
  } else if (found === 'empty') setStatus('⚠️ 本机缓存文件已损坏（0 字节），请重新导入 / 重新下载这首歌')
  else if (request.tap) {
    setStatus('')
    _plGhostDlg(item)
  } else {
    const why = item.kept === 'lost' ? '的缓存已不存在' : item.dirFile ? '已不在文件夹里' : '不在这台设备上'
    setStatus(`⚠️ 「${item.name || '这首歌'}」${why}，点它可重新导入或移除`)
  }
  return false
}

/** The system had cleared the song's copy away, or it was never here. On a phone the stream keeps the line for itself. */
function storeAgain(item: PlaylistItem) {
  if (!_TOUCH_DEV) void _plCloudCache(item, item.url ?? '')
  setStatus(
    _TOUCH_DEV
      ? `☁ 正在优先在线播放${opensOffline ? '；需要离线听时点歌曲右侧 ⬇ 下载' : ''}`
      : '☁ 本机没有这首歌的缓存，正在在线播放并缓存…',
  )
}

/** Asks what to do with a song whose bytes are not here and in no library. */
function _plGhostDlg(item: PlaylistItem) {
  _zvDialog(
    '🎵 本机没有这首歌的文件',
    item.kept === 'lost'
      ? `「${item.name}」原来存在这台设备上，后来浏览器把它清除了。
重新导入同一个文件就能继续听，也可以把它从这份歌单里移除。`
      : item.dirFile
        ? `「${item.name}」的文件已经不在文件夹「${_dirHandle?.name}」里，可能被删除、改名或移走了。
可以重新导入同一首歌，或者把它从这份歌单里移除。`
        : `「${item.name || '这首歌'}」是账号歌单里的记录，但音频文件不在这台设备上（通常是在别的手机/电脑导入的，歌本身没有上传）。
可以在这台设备重新导入同一首歌，或者把它从这份歌单里移除。`,
    ['📁 重新导入', '🗑 从列表移除', '知道了'],
    [() => hooks.chooseSongs?.(), () => _plDropGhost(item)],
  )
}

/** Takes an entry without bytes out of the list. The song may be liked still. */
function _plDropGhost(item: PlaylistItem) {
  const at = _plItems.indexOf(item)
  if (at >= 0) {
    const idx = at === _plIdx ? -1 : at < _plIdx ? _plIdx - 1 : _plIdx
    setItems(
      _plItems.filter((other) => other !== item),
      idx,
    )
  }
  const key = _plKey(item)
  if (_plRecentKeys.includes(key)) setRecent(_plRecentKeys.filter((other) => other !== key))
  saveLibrary().catch(() => {})
  songsTakenOut([key])
  listChanged()
  setStatus(`已从歌单移除「${item.name}」`)
}
