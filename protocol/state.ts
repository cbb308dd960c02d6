/** Name without its audio extension, "|", size in bytes: the same for a file and for its row in a library. */
export type SongKey = string

export interface CloudSong {
  key: SongKey
  name: string
  size: number
  /** Id in the library it came from, or "". */
  oid: string
  /** That library: "official", "p:" and its code, or "c:" and its address; missing in older documents. */
  lib?: string
}

export interface CloudLibrary {
  name: string
  url: string
  official: boolean
  /** Six digits, or "". */
  code: string
}

/** What follows an account from device to device. */
export interface CloudState {
  /** Liked songs, at most 2000; for services that know no `lt`. */
  liked: SongKey[]
  /** Newest first, at most 200. */
  recent: SongKey[]
  /** At most 3000. */
  library: CloudSong[]
  /** At most 32. */
  libs: CloudLibrary[]
  /** Ms on the clock of the device that pushed; greater when the server has combined documents. */
  updatedAt: number
  /** When each song was last liked and unliked, ms: the later one holds. */
  lt: Record<SongKey, number>
  ut: Record<SongKey, number>
}

/** GET /api/state; null when nothing was stored, and without a login. PUT takes the bare document. */
export interface StateReply {
  ok: boolean
  data: CloudState | null
}
