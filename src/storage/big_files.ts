import type { PlaylistItem } from '../songs/list'

const MIB = 1024 ** 2
/** Above this a local song is big: it is never handed to the player whole where that can be avoided. */
export const _BIG_LOCAL_MIN = 24 * MIB
/** Songs of a library stay ordinary up to this size. */
const ORDINARY_MAX = 30 * MIB

export const isBigSong = (size: number, oid?: string) => size > (oid ? ORDINARY_MAX : _BIG_LOCAL_MIN)

/** Bytes of the whole song. */
export const _plBigSize = (item: PlaylistItem) => item.size || item.file?.size || 0

/** Holds more bytes than the iOS player can take, whatever kind of entry it is. */
export const _plBigFile = (item: PlaylistItem) => !item.online && (item.file?.size ?? 0) > _BIG_LOCAL_MIN

/** Its way into the player leaves breadcrumbs: files of this size have ended pages. */
export const _bcWant = (item: PlaylistItem) => !!item.file && !item.online && _plBigSize(item) > 8 * MIB

/** A big song of this device, however it plays. */
export const _plBigLocalRaw = (item: PlaylistItem) =>
  !!item.file && !item.online && !item.partial && isBigSong(_plBigSize(item), item.oid)
