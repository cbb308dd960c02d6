import { idbGet } from '../core/db/db'
import { _plKey } from '../songs/key'
import type { PlaylistItem } from '../songs/list'
import { _dlSegKey, _LF_SEG, _lfSegKey, _PL_SEG, sliceChunks } from './chunks'
import { storedFile } from './song_file'

// Ways to learn about a song without ever loading or decoding it whole.

/** The bytes from `a` up to, not including, `b`, wherever they lie; fewer at the song's end, null on any failure. */
export async function _specBytes(
  item: PlaylistItem,
  a: number,
  b: number,
): Promise<Uint8Array<ArrayBuffer> | null> {
  try {
    const { lfKey, url, size } = item
    const file = lfKey && !item.file ? null : await storedFile(item)
    if (file) return a < Math.min(b, file.size) ? await joined([file.slice(a, b)]) : null
    const end = Math.min(b, size || b)
    if (lfKey) return await stored((i) => _lfSegKey(lfKey, i), _LF_SEG, a, end)
    if (!url) return null
    const key = _plKey(item)
    const cached = await stored((i) => _dlSegKey(key, i), _PL_SEG, a, end).catch(() => null)
    // The last chunk of a download that was broken off is short, while the song goes on.
    return cached?.length === end - a ? cached : await fetchRange(url, a, b)
  } catch {
    return null
  }
}

const joined = async (parts: BlobPart[]) => new Uint8Array(await new Blob(parts).arrayBuffer())

async function stored(keyOf: (i: number) => string, chunkSize: number, a: number, b: number) {
  const parts = await sliceChunks((i) => idbGet('files', keyOf(i)), chunkSize, a, b)
  return parts?.length ? joined(parts) : null
}

/** Those bytes of an address; null from a server that cannot send parts. */
export async function fetchRange(url: string, a: number, b: number) {
  const leave = new AbortController()
  const reply = await fetch(url, { headers: { Range: `bytes=${a}-${b - 1}` }, signal: leave.signal })
  if (reply.status === 206) return new Uint8Array(await reply.arrayBuffer())
  // A server without ranges sends the whole song: not for a few bytes of it.
  leave.abort()
  return null
}

/** The length in seconds that the browser finds at an address without playing it; 0 when it finds none in time. */
export const lengthAt = (src: string, ms: number) =>
  new Promise<number>((resolve) => {
    const el = new Audio()
    const end = () => {
      clearTimeout(timer)
      el.onloadedmetadata = el.onerror = null
      const { duration } = el
      // Only a new load without a source makes the element let go of the old one.
      el.removeAttribute('src')
      el.load()
      resolve(duration > 0 && Number.isFinite(duration) ? duration : 0)
    }
    const timer = setTimeout(end, ms)
    el.onloadedmetadata = el.onerror = end
    el.preload = 'metadata'
    el.src = src
  })
