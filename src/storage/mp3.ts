import type { PlaylistItem } from '../songs/list'
import { _specBytes } from './byte_source'

/** Bit rates of Layer III in kbit/s, by the header's index: MPEG-1, and MPEG-2 with 2.5. */
const _MP3_BR_V1 = [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320]
const _MP3_BR_V2 = [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160]

/** The first frame header: its offset in bytes, bit/s, Hz, samples a frame, bytes a frame. */
export interface Mp3Head {
  head: { off: number; br: number; sr: number; spf: number; flen: number }
}

/** Finds the first MP3 frame in the song's first 64 KiB. */
export async function _mp3HeadInfo(item: PlaylistItem): Promise<Mp3Head | null> {
  const bytes = await _specBytes(item, 0, 65536)
  const head = bytes && mp3Frame(bytes)
  return head ? { head } : null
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

/** The sniff itself: it judges the bytes, whatever the file is called. */
export function mp3Frame(b: Uint8Array): Mp3Head['head'] | null {
  const at = (i: number) => b[i] ?? 0
  // Sound of other kinds holds the same bit patterns by chance.
  if (/^(RIFF|FORM|fLaC|OggS|....ftyp)/s.test(String.fromCharCode(...b.subarray(0, 8)))) return null
  let p = 0
  // A tag's size is stored in four bytes of 7 bits each.
  if (b.length > 10 && at(0) === 0x49 && at(1) === 0x44 && at(2) === 0x33)
    p = 10 + ((at(6) & 127) << 21) + ((at(7) & 127) << 14) + ((at(8) & 127) << 7) + (at(9) & 127)
  for (; p + 4 <= b.length; p++) {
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
