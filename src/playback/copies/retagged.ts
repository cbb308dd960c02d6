import { _plItems, type PlaylistItem } from '../../songs/list'
import { storedFile } from '../../storage/song_file'
import { isUnsafe, isWholeHere } from '../../storage/whereabouts'

// Songs are known by name and size. A program that corrects titles, or adds a picture, changes the size: the file is still
// the song that is here.

const SAMPLE = 4096
/** Where the sound is compared, in parts of the smaller file. */
const SHARES = [0.4, 0.6]
/** Silence is the same in many songs: it has few different bytes. */
const LEAST_BYTES = 64

/** Files compared at a time: they wait for the disk. */
const AT_ONCE = 50

/** The songs that are here under the files' names, and sound the same, by file. */
export async function findRetagged(files: readonly File[], nameOf: (file: File) => string) {
  const found = new Map<File, PlaylistItem>()
  const named = new Map<string, PlaylistItem[]>()
  for (const item of _plItems) named.set(item.name, [...(named.get(item.name) ?? []), item])
  const find = async (file: File) => {
    const here = named.get(nameOf(file)) ?? []
    if (!file.size || here.some(({ size }) => size === file.size)) return
    for (const item of here.filter((one) => isWholeHere(one) && !isUnsafe(one) && !one.others)) {
      const stored = await storedFile(item)
      if (stored && (await soundsLike(stored, file).catch(() => false))) found.set(file, item)
    }
  }
  for (let i = 0; i < files.length; i += AT_ONCE) await Promise.all(files.slice(i, i + AT_ONCE).map(find))
  return found
}

/** Titles and pictures stand before the sound: it lies as far from the files' ends. Beginnings tell nothing, since one may
 *  be the broken download of the other. */
async function soundsLike(a: File, b: File) {
  const same = async (share: number) => {
    const way = Math.floor(Math.min(a.size, b.size) * share)
    const [one, other] = await Promise.all(
      [a, b].map(async (file) => {
        const from = file.size - way
        return new Uint8Array(await file.slice(from, from + SAMPLE).arrayBuffer())
      }),
    )
    return !!one && new Set(one).size >= LEAST_BYTES && one.every((byte, i) => byte === other?.[i])
  }
  return (await Promise.all(SHARES.map(same))).every(Boolean)
}
