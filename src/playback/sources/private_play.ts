import { _zvDialog } from '../../core/dialog/dialog'
import { hooks } from '../../core/hooks'
import { _TOUCH_DEV } from '../../core/platform/platform'
import { _bc } from '../../core/runlog/breadcrumbs'
import { setStatus } from '../../core/status/status'
import { _onlineBaseReady } from '../../online/bases'
import { songUrl } from '../../online/channels'
import { listChanged } from '../../songs/events'
import { _plRecentKeys, _plSaveRecent, _plUpdateHeart } from '../../songs/favourites'
import { _plIdx, _plItems, _plKey, type PlaylistItem, setItems } from '../../songs/list'
import { _dlCacheMap } from '../../storage/download_state'
import { passOver } from '../../storage/hydrate'
import { saveLibrary } from '../../storage/library_record'
import { _opfList, _opfRemove, _opfSongsDir, opfFile } from '../../storage/private_store'
import { _plCloudCache } from '../download_cache'
import { playOn } from '../play'
import { type PlayRequest, playRequest, stillWanted } from '../request'
import { _plLocalUrlFor } from './pieces'

// Entries of the private file store come without their file. It is fetched when they are played; where it is gone, the
// song's library has it, or the user imports it again.

/** Gives the entry its file, and plays nothing. `empty`: it held no bytes and was removed. */
export async function _opfLoad(item: PlaylistItem): Promise<'ready' | 'empty' | 'gone' | 'no store'> {
  const key = item.opfKey
  if (item.file || !key) return item.file ? 'ready' : 'gone'
  const file = await opfFile(key)
  if (item.file) return 'ready'
  if (!file) {
    if (!(await _opfSongsDir())) return 'no store'
    // So that the song may be imported or downloaded again.
    _opfList.delete(key)
    _dlCacheMap.delete(key)
    return 'gone'
  }
  if (!file.size) {
    _bc('hydrate opf BAD size=0 → clear')
    await _opfRemove(key)
    item.opfKey = item.url = ''
    return 'empty'
  }
  item.file = file
  item.url = _plLocalUrlFor(item)
  _bc(`hydrate opf size=${file.size}`)
  return 'ready'
}

/** Plays an entry of the store. `byTap`: the user is there to answer when nobody has the song. */
export async function _opfHydrate(i: number, byTap = false) {
  const item = _plItems[i]
  if (!item?.opfKey) return
  const request = playRequest()
  const known = _opfList.has(item.opfKey)
  const slow = setTimeout(setStatus, 400, '☁ 读取手机缓存…')
  const found = await _opfLoad(item)
  clearTimeout(slow)
  if (found === 'ready') playOn(item, request)
  else if (item.oid) await playFromLibrary(item, request)
  else if (!stillWanted(request) || !_plItems.includes(item)) return
  else if (found === 'empty') setStatus('⚠️ 本机缓存文件已损坏（0 字节），请重新导入 / 重新下载这首歌')
  else if (byTap) {
    setStatus('')
    _plGhostDlg(item)
  } else {
    const why = found === 'gone' ? '的缓存已不存在' : '本机没有文件'
    setStatus(`⚠️ 「${item.name || '这首歌'}」${why}，点它可重新导入或移除`)
    // From now on the steps from song to song leave it out.
    if (known && found === 'gone') passOver(request)
  }
}

async function playFromLibrary(item: PlaylistItem, request: PlayRequest) {
  await _onlineBaseReady()
  // The entry stays one of this device's: the next start looks for its bytes again.
  item.opfKey = ''
  item.url = songUrl(item, item.oid)
  if (!playOn(item, request)) return
  // On a phone the stream keeps the line for itself.
  if (!_TOUCH_DEV) void _plCloudCache(item, item.url)
  setStatus(
    _TOUCH_DEV
      ? '☁ 正在优先在线播放；需要离线听时点歌曲右侧 ⬇ 下载'
      : '☁ 本地缓存已被系统清理，正在重新在线播放并缓存到手机…',
  )
}

/** Asks what to do with a song whose bytes are not here and in no library. */
export function _plGhostDlg(item: PlaylistItem) {
  _zvDialog(
    '🎵 本机没有这首歌的文件',
    `「${item.name || '这首歌'}」是账号歌单里的记录，但音频文件不在这台设备上（通常是在别的手机/电脑导入的，歌本身没有上传）。
可以在这台设备重新导入同一首歌，或者把它从这份歌单里移除。`,
    ['📁 重新导入', '🗑 从列表移除', '知道了'],
    [() => hooks.chooseSongs?.(), () => _plDropGhost(item)],
  )
}

/** Takes an entry without bytes out of the list. The song may be liked still. */
export function _plDropGhost(item: PlaylistItem) {
  const at = _plItems.indexOf(item)
  if (at >= 0) {
    const idx = at === _plIdx ? -1 : at < _plIdx ? _plIdx - 1 : _plIdx
    setItems(
      _plItems.filter((other) => other !== item),
      idx,
    )
  }
  const recent = _plRecentKeys.indexOf(_plKey(item))
  if (recent >= 0) {
    _plRecentKeys.splice(recent, 1)
    _plSaveRecent()
  }
  saveLibrary().catch(() => {})
  listChanged()
  _plUpdateHeart()
  setStatus(`已从歌单移除「${item.name}」`)
}
