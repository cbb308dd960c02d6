// What rows, bars and the player want to know about downloads. Keys are those of the songs.

/** What is stored of a library's song. */
type DlCacheState = { status: 'full' } | { status: 'partial'; bytes: number; size: number }
const cached = new Map<string, DlCacheState>()
export const _dlCacheMap: ReadonlyMap<string, DlCacheState> = cached

/** Null when nothing is stored any more. */
export function noteCached(key: string, state: DlCacheState | null) {
  if (state) cached.set(key, state)
  else cached.delete(key)
}

interface Marks {
  /** 0 to 1 while the download runs; it stays while a retry waits. */
  progress: number
  /** Automatic ones of the present download. */
  retries: number
  /** Why the last download gave up, in words for the user. */
  failure: string
  /** An attempt is under way. */
  running: true
}
const marks: { [name in keyof Marks]: Map<string, Marks[name]> } = {
  progress: new Map(),
  retries: new Map(),
  failure: new Map(),
  running: new Map(),
}
export const _dlProg: ReadonlyMap<string, number> = marks.progress
export const _plDlRetry: ReadonlyMap<string, number> = marks.retries
export const _plDlFail: ReadonlyMap<string, string> = marks.failure
export const _plCaching: Pick<ReadonlySet<string>, 'has' | 'size'> = marks.running

/** What is new about a song's download. `undefined` takes a mark away. */
export function markDownload(key: string, news: { [name in keyof Marks]?: Marks[name] | undefined }) {
  for (const [name, value] of Object.entries(news)) {
    const map: Map<string, unknown> = marks[name as keyof Marks]
    if (value === undefined) map.delete(key)
    else map.set(key, value)
  }
}
