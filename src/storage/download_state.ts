// What rows, bars and the player want to know about downloads. Keys are those of the songs.

/** What is stored of a library's song. */
export type DlCacheState = { status: 'full' } | { status: 'partial'; bytes: number; size: number }
export const _dlCacheMap = new Map<string, DlCacheState>()

/** Running downloads, 0 to 1; it stays while a retry waits. */
export const _dlProg = new Map<string, number>()
/** Bytes stored from the first one on, for every song that was downloading in this page's life. */
export const _dlBytes = new Map<string, number>()
/** Automatic retries of the song's present download. */
export const _plDlRetry = new Map<string, number>()
/** Why the last download gave up, in words for the user. */
export const _plDlFail = new Map<string, string>()
/** Songs with an attempt under way. */
export const _plCaching = new Set<string>()
