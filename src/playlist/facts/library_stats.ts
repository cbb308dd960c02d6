import { _plBytes } from '../../core/text'
import { _plCloudRowMap } from '../../online/cloud_rows'
import { _plLikedKeys } from '../../songs/favourites'
import { _zvFolderName } from '../../songs/import_paths'
import { _plKey } from '../../songs/key'
import { _plItems } from '../../songs/list'
import { _zvArtist, _zvTag } from '../../songs/tags'

/** How large the collection is, and what it lacks. */
export function _zvLibStats() {
  const [artists, albums, folders] = [new Set<string>(), new Set<string>(), new Set<string>()]
  const copies = new Map<string, number>()
  const keys = new Set(_plItems.map(_plKey))
  let [bytes, noArtist, noAlbum] = [0, 0, 0]
  for (const item of _plItems) {
    const artist = _zvArtist(item).trim()
    const album = _zvTag(item)?.al.trim()
    if (artist) artists.add(artist)
    else noArtist++
    if (album) albums.add(album)
    else noAlbum++
    folders.add(_zvFolderName(item))
    const size = item.file?.size || item.size || 0
    bytes += size
    const name = `${item.name}|${size}`
    copies.set(name, (copies.get(name) ?? 0) + 1)
  }
  const rows = [..._plCloudRowMap().keys()]
  const cloudCached = rows.filter((key) => keys.has(key)).length
  const [local, cloud] = [_plItems.length, rows.length - cloudCached]
  return {
    total: local + cloud,
    local,
    cloud,
    cloudCached,
    bytes,
    artists: artists.size,
    albums: albums.size,
    folders: folders.size,
    liked: _plLikedKeys.size,
    noArtist,
    noAlbum,
    dup: _plItems.length - copies.size,
  }
}

export function _zvLibStatsText() {
  const s = _zvLibStats()
  if (!s.total) return '曲库还是空的。\n点「导入」添加歌曲，或去「云端曲库」拉歌。'
  const problems = [
    s.noArtist && `· 缺歌手 ${s.noArtist} 首`,
    s.noAlbum && `· 缺专辑 ${s.noAlbum} 首`,
    s.dup && `· 重复 ${s.dup} 首（同名同大小）`,
  ].filter((line) => !!line)
  return [
    '📚 曲库总览',
    `本机 ${s.local} 首 · 云端 ${s.cloud} 首${s.cloudCached ? `（另有 ${s.cloudCached} 首已缓存）` : ''}`,
    `合计 ${s.total} 首${s.bytes > 0 ? ` · ${_plBytes(s.bytes)}` : ''}`,
    '',
    `🎤 歌手 ${s.artists} 位 · 💿 专辑 ${s.albums} 张`,
    `📁 文件夹 ${s.folders} 个 · ❤️ 喜欢 ${s.liked} 首`,
    '',
    '🩺 体检结果',
    ...(problems.length ? [...problems, '长按歌曲可编辑标签补全。'] : ['✅ 全部正常：标签齐全、无重复']),
  ].join('\n')
}
