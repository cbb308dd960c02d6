import type { SongKey } from './state'

/** Lyrics that are locked to a stretch of a song. The server keeps these records as they come. */
type LockSegment = Record<string, unknown>
/** The lyrics in force for a song. Players take them only with `locked` true. */
type CurLrcSnapshot = Record<string, unknown> & { lrc?: string; locked?: boolean; ts?: number }

/** All lyric locks of one song. The newer document replaces the older one as a whole. */
export interface CloudLockDoc {
  segments: LockSegment[]
  cur: CurLrcSnapshot | null
  /** Epoch ms; missing counts as 0. */
  updatedAt?: number
}

/** GET /api/locks?k=<SongKey> */
export interface LockReply {
  ok: boolean
  data: CloudLockDoc | null
  /** The server's clock, epoch ms: documents of all devices go by it. */
  now?: number
}

/** POST /api/locks */
export interface LockUpload extends CloudLockDoc {
  k: SongKey
}

/** POST /api/cloud/lock_del */
export interface LockDelete {
  keys: SongKey[]
}

/** GET /api/cloud/config: documents lie at `<base>/locks/<key, encoded as RFC 3986 says>.json`. */
export interface CloudConfigReply {
  ok: boolean
  base?: string
}

/** GET /api/cloud/lock?k=<SongKey>: the address to which that song's document may be PUT. */
export interface CloudWriteReply {
  ok: boolean
  url?: string
}
