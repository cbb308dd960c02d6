import type { PlaylistItem } from '../songs/list'
import { _specBytes } from './byte_source'

/** Bit rates of Layer III in kbit/s, by the header's index: MPEG-1, and MPEG-2 with 2.5. */
const _MP3_BR_V1 = [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320]
const _MP3_BR_V2 = [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160]

/** The first frame header: its offset in bytes, bit/s, Hz, samples a frame, bytes a frame. */
export interface Mp3Head {
  head: { off: number; br: number; sr: number; spf: number; flen: number }
}

/** Length of an ID3v2 tag at the beginning, 0 without one. */
export function _plId3v2Size(b: Uint8Array) {
  if (b.length < 10 || String.fromCharCode(...b.subarray(0, 3)) !== 'ID3') return 0
  const [flags = 0, ...size] = b.subarray(5, 10)
  return 10 + size.reduce((sum, byte) => (sum << 7) | (byte & 127), 0) + (flags & 0x10 ? 10 : 0)
}

/** Finds the first MP3 frame in the 64 KiB behind the song's tag, which may hold a cover of any size. */
export async function _mp3HeadInfo(item: PlaylistItem): Promise<Mp3Head | null> {
  const tag = _plId3v2Size((await _specBytes(item, 0, 10)) ?? new Uint8Array())
  const bytes = await _specBytes(item, tag, tag + 65536)
  const head = bytes && mp3Frame(bytes)
  return head ? { head: { ...head, off: tag + head.off } } : null
}

/** Where the music begins, its mean bit rate, by which seconds become bytes, and whether the rate varies. `total`: bytes
 *  of the whole song, of which only the beginning may be here. Null when it is no MP3. */
export async function mp3Rate(item: PlaylistItem, total: number) {
  const { head } = (await _mp3HeadInfo(item)) ?? {}
  if (!head?.br) return null
  const { off, sr, spf } = head
  const frames = await frameCount(item, off)
  const br = frames ? ((total - off) * 8 * sr) / (frames * spf) : head.br
  return { off, br, varies: Math.abs(br / head.br - 1) > 0.02 }
}

/** Songs of variable bit rate tell their number of frames in the first one, whose own rate says nothing. */
async function frameCount(item: PlaylistItem, off: number) {
  const bytes = await _specBytes(item, off, off + 64)
  if (!bytes) return 0
  const at = new TextDecoder('latin1').decode(bytes).search(/Xing|Info/)
  const view = new DataView(bytes.buffer)
  return at > 0 && at + 12 <= bytes.length && view.getUint32(at + 4) & 1 ? view.getUint32(at + 8) : 0
}

/** The sniff itself: it judges the bytes behind the tag, whatever the file is called. */
export function mp3Frame(b: Uint8Array): Mp3Head['head'] | null {
  const at = (i: number) => b[i] ?? 0
  // Sound of other kinds holds the same bit patterns by chance; the last of these is raw AAC.
  if (
    /^(RIFF|FORM|fLaC|OggS|....ftyp|\xff[\xf0\xf1\xf8\xf9])/s.test(String.fromCharCode(...b.subarray(0, 8)))
  )
    return null
  for (let p = 0; p + 4 <= b.length; p++) {
    if (at(p) !== 0xff || at(p + 1) >> 5 !== 7) continue
    const version = (at(p + 1) >> 3) & 3
    const layer = (at(p + 1) >> 1) & 3
    const rate = at(p + 2) >> 4
    const sample = (at(p + 2) >> 2) & 3
    if (version === 1 || layer !== 1 || rate === 0 || rate === 15 || sample === 3) continue
    const mpeg1 = version === 3
    const br = ((mpeg1 ? _MP3_BR_V1 : _MP3_BR_V2)[rate] ?? 0) * 1000
    const sr = ([44100, 48000, 32000][sample] ?? 0) / (mpeg1 ? 1 : version === 2 ? 2 : 4)
    const flen = Math.floor(((mpeg1 ? 144 : 72) * br) / sr) + ((at(p + 2) >> 1) & 1)
    return { off: p, br, sr, spf: mpeg1 ? 1152 : 576, flen }
  }
  return null
}
