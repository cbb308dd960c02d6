import { _plAudioEl, loadSource } from '../../audio/element'
import { Policy } from '../../core/platform/platform'
import { _bc } from '../../core/runlog/breadcrumbs'
import { currentItem, type PlaylistItem } from '../../songs/list'
import { _plBigSize, _plIsBigLocal } from '../../storage/big_files'
import { mp3Rate } from '../../storage/mp3'
import { _plPlayWithRetry } from '../play'

// Where no service worker can stream a big MP3, the player gets it in pieces, each with an address of its own.
// The song's bit rate turns bytes into seconds and back.

/** Bytes of a piece; the last one is shorter. */
export const _BIG_LOCAL_SEG = 12 * 1024 ** 2

const TYPES: Record<string, string> = {
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  flac: 'audio/flac',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  oga: 'audio/ogg',
  opus: 'audio/ogg',
  wma: 'audio/x-ms-wma',
}

/** The iOS player does not look into the bytes: without a type it refuses them. */
export const _audioMime = (name: string, type = '') =>
  type || TYPES[/\.([a-z\d]+)$/i.exec(name)?.[1]?.toLowerCase() ?? ''] || 'audio/mpeg'

/** Learns how the song is cut; false when it cannot be: it is no MP3, or its rate varies. */
export async function _plBigPrepare(item: PlaylistItem): Promise<boolean> {
  if (item._big) return true
  const total = _plBigSize(item)
  _bc(`bigPrepare start sz=${total}`)
  const rate = await mp3Rate(item, total)
  if (!rate) {
    _bc('bigPrepare no-mp3')
    return false
  }
  const { off, br, varies } = rate
  // Such pieces begin at guessed seconds: good enough only where the whole file is too much.
  if (varies && Policy.bigFile !== 'sw-stream') {
    _bc('bigPrepare variable rate')
    return false
  }
  const fullDur = Math.max(1, ((total - off) * 8) / br)
  item._big = { off, br, total, segBytes: _BIG_LOCAL_SEG, fullDur, varies }
  _bc(`bigPrepare ok br=${Math.round(br)} segs=${_plBigSegCount(item)}`)
  return true
}

export const _plBigSegCount = ({ _big }: PlaylistItem) =>
  _big ? Math.max(1, Math.ceil(_big.total / _big.segBytes)) : 1

/** The second of the song at which a piece begins. */
export const _plBigSegStartTime = ({ _big }: PlaylistItem, i: number) =>
  _big ? Math.max(0, ((i * _big.segBytes - _big.off) * 8) / _big.br) : 0

export const _plBigByteOfTime = ({ _big }: PlaylistItem, sec: number) =>
  _big ? Math.min(_big.total, Math.round(_big.off + (Math.max(0, sec) * _big.br) / 8)) : 0

export const _plBigSegOfTime = (item: PlaylistItem, sec: number) =>
  item._big
    ? Math.min(_plBigSegCount(item) - 1, Math.floor(_plBigByteOfTime(item, sec) / item._big.segBytes))
    : 0

/** Where the song stands that the player plays in pieces. */
export const _plBigAbsTime = (item: PlaylistItem) =>
  Math.max(0, _plAudioEl().currentTime) +
  (_plIsBigLocal(item) ? _plBigSegStartTime(item, item._segIdx ?? 0) : 0)

/** Address of a piece; only those of its neighbours stay alive beside it. */
export function _plBigSegUrl(item: PlaylistItem, i: number): string {
  const { file, name } = item
  const total = _plBigSize(item)
  if (!file || !total) return ''
  item._segUrls ??= {}
  const urls = item._segUrls
  const known = urls[i]
  if (known) return known
  const size = item._big?.segBytes ?? _BIG_LOCAL_SEG
  const from = i * size
  const to = Math.min(from + size, total)
  if (from >= to) return ''
  const url = URL.createObjectURL(file.slice(from, to, _audioMime(name, file.type)))
  _bc(`segUrl i=${i} bytes=${from}-${to}`)
  urls[i] = url
  for (const [other, old] of Object.entries(urls)) {
    if (Math.abs(Number(other) - i) <= 1) continue
    URL.revokeObjectURL(old)
    delete urls[Number(other)]
  }
  return url
}

/** One address for the whole file. */
export function fileUrl({ file, name }: PlaylistItem): string {
  if (!file) return ''
  return URL.createObjectURL(file.type ? file : new Blob([file], { type: _audioMime(name) }))
}

/** The address that an entry keeps for its file: none for a song that streams or plays in pieces. */
export function _plLocalUrlFor(item: PlaylistItem): string {
  if (item._swStream) return ''
  if (!_plIsBigLocal(item)) return fileUrl(item)
  item._segIdx ??= 0
  return ''
}

/** Takes the player to a piece, at a second of the whole song. `play` false keeps a paused song paused. */
export function _plBigSwitchSeg(item: PlaylistItem, i: number, sec: number, play = true): boolean {
  const url = _plBigSegUrl(item, i)
  if (!url) return false
  item._segIdx = i
  loadSource(url, Math.max(0, sec - _plBigSegStartTime(item, i)))
  if (play) _plPlayWithRetry(_plAudioEl())
  return true
}

/** Seconds until the next piece is due. The first piece carries the song's header, and the player believes that it is as
 *  long as the song: it would jump to that end before it reports one. */
export function _plBigPieceLeft(): number {
  const item = currentItem()
  if (!item?._big || item._big.varies || !_plIsBigLocal(item)) return Number.POSITIVE_INFINITY
  return _plBigSegStartTime(item, (item._segIdx ?? 0) + 1) - _plBigAbsTime(item)
}

/** Goes on with the current song's next piece; false when there is none. */
export function _plBigAdvance(): boolean {
  const item = currentItem()
  const next = (item?._segIdx ?? 0) + 1
  if (!item?._big || !_plIsBigLocal(item) || next >= _plBigSegCount(item)) return false
  return _plBigSwitchSeg(item, next, _plBigSegStartTime(item, next))
}
