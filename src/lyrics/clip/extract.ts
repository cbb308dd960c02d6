import { onPlayer, playerAudio } from '../../audio/element'
import { toPcm } from '../../audio/pcm'
import { setStatus } from '../../core/status/status'
import { currentSource } from '../../playback/player'
import { songLength } from '../../playback/position'
import { currentItem, type PlaylistItem } from '../../songs/list'
import { _plId3v2Size } from '../../storage/mp3'
import { storedFile } from '../../storage/song_file'
import { _plAacClip } from './aac_clip'
import { flacClip } from './flac_clip'
import { mp3Clip, type Played } from './mp3_clip'
import { _plMp4Clip } from './mp4_clip'
import { _plOggClip } from './ogg_clip'
import { _plRangeFile, type Clip, type ClipSource, download, readBytes, text4 } from './source'
import { _plFindSync } from './sync'
import { encodeWavI16, wavClip } from './wav'

export interface ClipResult extends Clip {
  ext?: string
}

const CLIP_SEC = 15
/** What is sent of sound that had to be decoded. */
const DECODED_SEC = 15.5
/** Estimated sound, in bytes, that a phone can hold. */
const PHONE_MAX = 768 * 1024 ** 2

/** The 15 seconds of the playing song that end at `pAtClick`, from its own bytes and in the cheapest way that its kind
 *  allows. Fails with what the user should read. */
export async function _plExtractClip(pAtClick = 0): Promise<ClipResult> {
  const item = currentItem()
  if (!item) throw new Error('找不到音频文件')
  const length = songLength()
  const a = Math.max(0, pAtClick - CLIP_SEC)
  const b = Math.min(length, a + CLIP_SEC)
  const source = await sourceOf(item)
  const type = await typeOf(source, item)

  switch (type) {
    case 'mp3':
      return (await mp3Clip(source, length, a, b, playedSince(item))) ?? byShare(source, length, a, b, false)
    case 'flac':
      return (await flacClip(source, a, b, length)) ?? byShare(source, length, a, b, true)
    case 'wav':
      return wavClip(source, a, b)
    case 'm4a':
    case 'mp4':
    case 'mov':
    case 'm4v':
      return _plMp4Clip(source, a, b)
    case 'ogg':
    case 'opus':
    case 'aac': {
      const name = type === 'aac' ? 'AAC' : 'OGG'
      try {
        const cut = await (type === 'aac' ? _plAacClip : _plOggClip)(source, a, b)
        if (!cut.data.length) break
        setStatus(`⏳ 正在解析 ${type.toUpperCase()} 片段…`)
        const sound = await decode(cut.data.buffer)
        const kept = Math.min(sound.length, Math.floor(DECODED_SEC * sound.sampleRate))
        return { data: wavOf(sound, 0, kept), b: cut.from + kept / sound.sampleRate }
      } catch {
        throw new Error(`${name} 片段解析失败，建议转 mp3/m4a 后再识别`)
      }
    }
  }
  return byWhole(source, type, length, a, b)
}

/** Where the player has last jumped to, in seconds of its source. */
let jumpedTo = 0

export function startClips() {
  onPlayer('loadstart', () => {
    jumpedTo = 0
  })
  onPlayer('seeking', ({ currentTime }) => {
    jumpedTo = currentTime
  })
}

function playedSince(_item: PlaylistItem): Played {
  const source = currentSource()
  const piece = source?.bytes?.()
  if (!piece) return { since: jumpedTo }
  const byte = Math.round(piece.from + (jumpedTo / playerAudio.duration) * (piece.to - piece.from))
  return { since: (source?.begins?.() ?? 0) + jumpedTo, byte }
}

const KNOWN = /\.(mp3|flac|wav|m4a|mp4|mov|m4v|ogg|opus|aac)$/i
const ANY = /\.([a-z\d]+)$/i

/** The library's id knows better than the name that is shown. */
function typeByName({ oid = '', file, name }: PlaylistItem) {
  const [, type = ''] = ANY.exec(oid) ?? KNOWN.exec(file?.name ?? '') ?? KNOWN.exec(name) ?? []
  return type.toLowerCase()
}

const endOfName = ({ file, name }: PlaylistItem) => (file?.name || name).replace(/^.*\./, '').toLowerCase()

function typeByBytes(top: Uint8Array) {
  const first = text4(top)
  if (first === 'fLaC') return 'flac'
  if (first === 'OggS') return 'ogg'
  if (first === 'RIFF') return 'wav'
  if (text4(top, 4) === 'ftyp') return 'm4a'
  const [sync, kind = 0] = top
  if (sync !== 0xff || kind < 0xe0) return ''
  return kind & 6 ? 'mp3' : 'aac'
}

/** Many a file's name has a wrong ending, and songs lose it when they are stored. */
async function typeOf(source: ClipSource, item: PlaylistItem) {
  const tag = _plId3v2Size(await readBytes(source, 0, 10))
  return (
    typeByBytes(await readBytes(source, tag, tag + 12)) || typeByName(item) || (tag ? 'mp3' : endOfName(item))
  )
}

async function sourceOf(item: PlaylistItem): Promise<ClipSource> {
  const { url, size } = item
  if (item.file && !item.partial) return item.file
  // Chunks are read where they lie: some devices would load them all to make a file.
  const file = item.partial || item.lfKey ? null : await storedFile(item)
  if (file) return file
  if (size && (url || item.lfKey || item.partial)) return _plRangeFile(item, size)
  if (!url) throw new Error('找不到音频文件')
  const cached = await globalThis.caches?.match(url).catch(() => undefined)
  if (cached) return cached.blob()
  setStatus('⬇ 正在拉取音频用于识别…')
  return download(url)
}

/** A stretch of a file that tells nothing about time: as many hundredths of the bytes as of the length. */
async function byShare(
  source: ClipSource,
  length: number,
  a: number,
  b: number,
  isFlac: boolean,
): Promise<Clip> {
  const tag = isFlac ? 0 : _plId3v2Size(await readBytes(source, 0, 16))
  const sound = Math.max(1, source.size - tag)
  const byteOf = (sec: number) => tag + (sec / length) * sound
  const bytes = await readBytes(source, Math.floor(byteOf(a)), Math.ceil(byteOf(b)))
  return { data: bytes.slice(Math.max(0, _plFindSync(bytes, isFlac))), b }
}

async function byWhole(
  source: ClipSource,
  type: string,
  length: number,
  a: number,
  b: number,
): Promise<Clip> {
  const name = type.toUpperCase()
  const estimate = length * 44_100 * 4
  if (estimate > PHONE_MAX && /Android|iPhone|iPad|iPod/i.test(navigator.userAgent)) {
    const [mb, minutes] = [estimate / 1024 ** 2, length / 60].map(Math.round)
    throw new Error(
      `该文件是 ${name} 无法片段直读，整本解码需约 ${mb}MB 内存（${minutes}分钟），手机端超出安全范围；电脑端可识别，或转 mp3/m4a`,
    )
  }
  setStatus(`⏳ 正在解码音频（${name}）…`)
  const sound = await decode(await source.arrayBuffer())
  const from = Math.floor(a * sound.sampleRate)
  return { data: wavOf(sound, from, Math.ceil(b * sound.sampleRate)), b }
}

/** Without the player's context, which may not exist and had better not. */
const decode = (bytes: ArrayBuffer) => new OfflineAudioContext(1, 1, 44_100).decodeAudioData(bytes)

/** A stretch as one channel. */
function wavOf(sound: AudioBuffer, from: number, to: number) {
  const left = sound.getChannelData(0).subarray(from, to)
  const right = sound.numberOfChannels > 1 ? sound.getChannelData(1).subarray(from, to) : left
  return encodeWavI16(toPcm(left.map((sample, i) => (sample + (right[i] as number)) / 2)), sound.sampleRate)
}
