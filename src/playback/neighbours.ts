// Neighbours under way: each name moves to its own file's import as soon as that file is here.
import type { OnlineItem as Row } from '../../protocol/library'
import type { PlaylistItem } from './list'

/** `_lib`: the library that the row belongs to. */
export type OnlineItem = Row & { fkey: string; _lib?: string }
export const _plOnlineList: OnlineItem[] = []
export async function _plPlayOnline(_row: OnlineItem, _auto = false) {}
export const _zvPlayUrl = (src: string) => src
export function _plCloudResumePartial(_item: PlaylistItem) {}

/** A library that the user has registered. */
export interface LibraryEntry {
  id: string
  name: string
  url: string
  official: boolean
  code?: string
}
export const LIBS: LibraryEntry[] = []
export const LIB_ACTIVE = 'official'
export const _libById = (id: string) => LIBS.find((lib) => lib.id === id) ?? null
export const _libDispName = (lib: LibraryEntry | null) => lib?.name ?? ''
export const _plSrcBlocked = (_item: PlaylistItem | OnlineItem) => false
export async function _plCloudDownload(_row: OnlineItem) {}
export async function _plOnlineFetch(_force = false, _background = false) {}
/** Those that can be asked for songs now. */
export const _libConnectedList = () => LIBS
export const _libIsOfficial = (lib: LibraryEntry | null) => !!lib?.official
/** Fills an empty list from the stored copy; tells whether there is one. Asks no network and fires nothing. */
export const _plOnlinePrimeFromCache = () => false
