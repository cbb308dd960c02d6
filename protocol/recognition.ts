/** One version of a song's lyrics. */
export interface LyricCandidate {
  /** Always compared as text. */
  cid: string | number
  title: string
  artist: string
  /** "netease" or another service; the server's own folder is "local". */
  source: string
  /** Length of the song that it was written for, seconds; 0 when unknown. */
  duration: number
  recommended: boolean
  /** The whole text; replies over HTTP carry it. */
  lrc: string
}

/** What is known of a clip that was cut from a song's file. */
export interface ClipMeta {
  /** Position at the click, length of the song, and the clip's end, in song seconds. */
  p: number
  dur: number
  b: number
  /** Length of the clip in bytes. */
  bytes: number
  ext: string
  /** Size of the list entry and of its local file, 0 when unknown. */
  itSize: number
  fileSize: number
  online: boolean
}

/** POST /api/recognize */
export interface RecognizeRequest {
  /** At most 15 s of sound, standard Base64. */
  audio: string
  /** Only for clips from a file. */
  meta?: ClipMeta
}

/** POST /api/search */
export interface SearchRequest {
  q: string
}

/** Reply of both. */
export interface RecognizeReply {
  ok: boolean
  error?: string
  type?: 'choice' | 'failed' | 'unverified'
  /** For "failed" and "unverified". */
  msg?: string
  /** Recognition only: the song second at the end of the clip, and who recognised it. */
  anchor?: { songSecAtClick: number; by: string }
  candidates?: LyricCandidate[]
  recommended_cid?: string | number
  title?: string
  artist?: string
}
