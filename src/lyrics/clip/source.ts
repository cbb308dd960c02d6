import { songUrl } from '../../online/channels'
import type { PlaylistItem } from '../../songs/list'
import { _specBytes, fetchRange } from '../../storage/byte_source'

// A clip is cut out of songs of any length, wherever their bytes lie, so the cutters read nothing but the windows they
// need.

interface ClipBytes {
  size: number
  arrayBuffer(): Promise<ArrayBuffer>
}

/** What the cutters read from: a file, or a song that is fetched window by window. */
export interface ClipSource extends ClipBytes {
  slice(from?: number, to?: number): ClipBytes
}

/** What the cutters make: the sound, and the song second at which it ends. */
export interface Clip {
  data: Uint8Array<ArrayBuffer>
  b: number
}

/** A cut that must be decoded: `from` is the song second at which its sound begins. */
export interface Cut extends Clip {
  from: number
}

/** A local copy that falls short by no more is good enough. */
const SHORT = 4096
/** A song of this size may be fetched whole. */
const WHOLE_MAX = 8 * 1024 ** 2

const addressOf = (item: PlaylistItem) =>
  // The address of a song that is partly here leads to that part.
  item.partial && item.oid ? songUrl(item, item.oid) : item.url

/** The bytes from `from` up to, not including, `to` over the network; null on any failure. */
export async function _plNetSlice(item: PlaylistItem | undefined, from: number, to: number) {
  const url = item && addressOf(item)
  if (!url || to <= from) return null
  return fetchRange(url, from, to).catch(() => null)
}

/** The same from wherever the song's bytes are nearest; what cannot be had is missing at the end. */
export async function _plRangeBytes(item: PlaylistItem, from: number, to: number) {
  if (to <= from) return new Uint8Array()
  const near = (await _specBytes(item, from, to)) ?? new Uint8Array()
  if (near.length && near.length >= to - from - SHORT) return near
  const far = await _plNetSlice(item, from, to)
  return far && far.length > near.length ? far : near
}

/** A song of `total` bytes, of which nothing is read until a slice is asked for its bytes. */
export function _plRangeFile(item: PlaylistItem, total: number): ClipSource {
  return {
    size: total,
    slice(from = 0, to = total) {
      const a = Math.max(0, Math.floor(from))
      const b = Math.min(total, Math.floor(to))
      return { size: Math.max(0, b - a), arrayBuffer: async () => (await _plRangeBytes(item, a, b)).buffer }
    },
    async arrayBuffer() {
      if (total > WHOLE_MAX) {
        const mb = Math.round(total / 1024 ** 2)
        throw new Error(
          `该格式不支持分片读取且文件较大（${mb}MB），请在设置面板先下载到本机，或转 mp3/m4a 后再识别`,
        )
      }
      return download(addressOf(item) ?? '').then((whole) => whole.arrayBuffer())
    },
  }
}

export async function download(url: string) {
  const reply = await fetch(url)
  if (!reply.ok) throw new Error(`音频下载失败 HTTP ${reply.status}`)
  return reply.blob()
}

export const readBytes = async (source: ClipSource, from: number, to: number) =>
  new Uint8Array(await source.slice(from, Math.min(to, source.size)).arrayBuffer())

/** Reads one large window after another, so that many small looks cost few requests. */
export function windowed(source: ClipSource, size: number) {
  let start = 0
  let held = new Uint8Array()
  /** `length` bytes from `at`; fewer at the end. */
  return async (at: number, length: number): Promise<Uint8Array<ArrayBuffer>> => {
    if (at < start || at + length > start + held.length) {
      start = at
      held = await readBytes(source, at, at + Math.max(size, length))
    }
    return held.subarray(at - start, at - start + length)
  }
}

export const text4 = (b: Uint8Array, at = 0) => String.fromCharCode(...b.subarray(at, at + 4))
export const viewOf = (b: Uint8Array) => new DataView(b.buffer, b.byteOffset, b.byteLength)

export function joinBytes(parts: readonly Uint8Array[]) {
  const whole = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0))
  let at = 0
  for (const part of parts) {
    whole.set(part, at)
    at += part.length
  }
  return whole
}
