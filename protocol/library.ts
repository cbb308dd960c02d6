export interface OnlineItem {
  /** Ends in the file's extension. */
  id: string
  /** File name without its audio extension. */
  name: string
  /** Exact bytes. */
  size: number
  title?: string
  artist?: string
  album?: string
  fname?: string
}

/** GET /api/online/list */
export interface OnlineListReply {
  ok: boolean
  items?: OnlineItem[]
  error?: string
}

/** GET /api/online/config: "" when the page's own server is the official library. */
export interface OnlineConfigReply {
  ok: boolean
  base: string
}

/** GET /api/online/spectrum?id=&meta=1. Status 202 while the table is being made. The table itself (`raw=1`): n as
 *  u32 LE, fps × 1000 as u32 LE, then n frames of 64 bytes. */
export interface SpectrumMeta {
  ok: boolean
  /** Number of frames. */
  n?: number
  fps?: number
  error?: string
}

/** POST /api/online/upload?name=, the raw file as body. */
export interface UploadReply {
  ok: boolean
  /** The library had it already. */
  dup?: boolean
  error?: string
}
