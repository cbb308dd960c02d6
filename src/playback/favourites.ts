import type { PlaylistItem } from './list'

export const _plLikedKeys = new Set<string>()
/** When each song was last liked and last unliked, in ms: devices agree on the later one. */
export const _plLikeTs: Record<string, number> = {}
export const _plUnlikeTs: Record<string, number> = {}
/** Newest first, at most 200. */
export const _plRecentKeys: string[] = []

export const _plIsLiked = (_item: Pick<PlaylistItem, 'name' | 'size' | 'file'>) => false
/** Likes or unlikes a song, by default the current one. */
export function _plToggleLike() {}
/** Paints the heart button. */
export function _plUpdateHeart() {}
/** Call after changing the likes or their times. */
export function _plSaveLiked() {}
export function _plPushRecent(_item: PlaylistItem) {}
/** Call after changing the recent plays. */
export function _plSaveRecent() {}
export function startFavourites() {}
