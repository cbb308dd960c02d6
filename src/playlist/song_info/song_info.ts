import { leFmt } from '../../core/text'
import { shownLength } from '../../playback/position'
import { openRow } from '../../shell/settings/row'
import { _plIsLiked } from '../../songs/favourites'
import { AUDIO_EXT } from '../../songs/guess_tags'
import { _plKey } from '../../songs/key'
import { _plItems, currentItem, currentKey, type PlaylistItem } from '../../songs/list'
import { _zvArtist, _zvTag } from '../../songs/tags'
import { __zvDur } from '../../storage/durations'
import { _mp3HeadInfo } from '../../storage/mp3'
import { factsDialog, layFacts } from '../facts/facts'
import type { Song } from '../row'
import { headWithCover } from './head'
import { _zvTagEdit } from './tag_editor'

// What is known of a song, whichever it is.

const HEADING = '🎵 歌曲信息'
const NONE = '当前没有正在播放的歌曲。'
/** Artist and title in a file's name. */
const PAIR = /^(.{2,40}?)\s*[-–—－]\s*(.{1,80})$/s

interface Length {
  d: number
  /** Worked out from the bit rate. */
  est: boolean
}

async function _zvDurProbe(item: PlaylistItem): Promise<Length> {
  // Of a song that is here in part the header tells the length, and its whole size.
  const d = await new Promise<number>((resolve) => __zvDur.probe(item, resolve))
  if (d > 0) return { d, est: !!item.partial }
  const { size = 0, file, name, ext } = item
  const isMp3 = ext?.toLowerCase() === 'mp3' || /\.mp3$/i.test(file?.name ?? name)
  const { head } = (isMp3 && size > 0 && (await _mp3HeadInfo(item).catch(() => null))) || {}
  const guess = head?.br ? ((size - head.off) * 8) / head.br : 0
  return { d: guess > 0 && Number.isFinite(guess) ? guess : 0, est: guess > 0 }
}

/** As the user knows it: a copy's file is named by its key. */
const fileName = ({ name, ext }: PlaylistItem) => (ext && name ? `${name}.${ext}` : name)

function titleAndArtist(item: PlaylistItem) {
  const base = item.name.replace(AUDIO_EXT, '')
  const title = _zvTag(item)?.t || item.title
  const artist = _zvArtist(item)
  const [, left = '', right = ''] = (!artist && PAIR.exec(base)) || []
  const pair = left && !/^\d+$/.test(left.trim())
  return {
    title: title || (pair ? right.trim() : base || item.name || '未知歌曲'),
    artist: artist || (pair ? left.trim() : '未知歌手'),
  }
}

function whereFrom(item: Song) {
  const { online, partial, opfKey, lfKey, oid, ext } = item as PlaylistItem
  if (online || 'fkey' in item) return '云端曲库'
  if (partial) return '本机缓存（未下载完）'
  return opfKey || lfKey || (oid && !ext) ? '本机缓存' : '本地文件'
}

const told = ({ d, est }: Length) => (d > 0 ? `${est ? '≈' : ''}${leFmt(Math.round(d))}` : '—')

export function _zvSongInfo(item: Song | null | undefined = currentItem()) {
  if (!item) return void factsDialog(HEADING, NONE)
  const entry: PlaylistItem = item
  const key = _plKey(item)
  const { title, artist } = titleAndArtist(entry)
  const known = (key === currentKey() && shownLength()) || __zvDur.get(key)
  const probes = !known && whereFrom(item) !== '云端曲库'
  const waits = entry._durEst ? told({ d: entry._durEst, est: true }) : probes ? '读取中…' : '—'
  const text = (length: string) =>
    [
      `歌名：${title}`,
      `歌手：${artist}`,
      `专辑：${_zvTag(entry)?.al || (item as { album?: string }).album || '—'}`,
      `文件：${fileName(entry) || '—'}`,
      `时长：${length}`,
      `来源：${whereFrom(item)}${_plIsLiked(item) ? ' · 已喜欢' : ''}`,
    ].join('\n')

  const listed = _plItems.some((one) => _plKey(one) === key)
  const body = factsDialog(
    HEADING,
    text(known ? told({ d: known, est: !!entry.partial }) : waits),
    listed ? ['✎ 编辑标签', '知道了'] : ['知道了'],
    listed ? [() => _zvTagEdit(entry)] : [],
  )
  if (!body) return
  headWithCover(body.parentElement as HTMLElement, item)
  if (probes)
    void _zvDurProbe(entry).then((length) => {
      if (length.est) entry._durEst = length.d
      else if (__zvDur.put(key, length.d)) length.d = __zvDur.get(key)
      if (body.isConnected) layFacts(body, text(told(length)))
    })
}

export function startSongInfo() {
  openRow('songInfoRow', { open: () => _zvSongInfo() })
}
