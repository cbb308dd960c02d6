// Neighbours under way: each name moves to its own file's import as soon as that file is here.
import type { OnlineItem as Row } from '../../protocol/library'
import type { PlaylistItem } from './list'

/** `_lib`: the library that the row belongs to. */
export type OnlineItem = Row & { fkey: string; _lib?: string }
export const _plOnlineList: OnlineItem[] = []
export async function _plPlayOnline(_row: OnlineItem, _auto = false) {}
export const _zvPlayUrl = (src: string) => src
export function _plCloudResumePartial(_item: PlaylistItem) {}
