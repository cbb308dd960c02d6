/** "phone": take a recording in at /ingest; "canvas": it has ended. Computers send `hd`, phones don't. */
export interface LiveModeRequest {
  mode: 'phone' | 'canvas'
  hd?: boolean
}

export interface RenderServiceStatus {
  /** Phones need 3 or more. */
  ver: number
  /** "phone" while this computer broadcasts, "handset" while a phone does, else "canvas". */
  mode: string
  /** The viewer page for other devices in the house. */
  lanUrl: string
  hls: {
    /** Seconds since the newest piece was there; missing while nothing is broadcast. */
    newestAge?: number
    produced: number
    /** Pieces that viewers asked for within ten seconds. */
    req10: number
  }
  /** What leaves through the relay. */
  mirror: { on: boolean; sentMB: number }
}

/** The viewer who asked last, and how many seconds ago. */
export interface TvStat {
  ago?: number
  ip?: string
}

export interface RelayStatus {
  /** Seconds since the newest piece. */
  ago?: number
  /** Pieces held, 0 while nothing is broadcast. */
  files: number
  /** Where the broadcasting computer is in its house. */
  lan: string[]
  lanPort: number
  /** Whoever asks sits at the very computer that could broadcast. */
  own: boolean
}

/** What a viewer can see now. Without `id`, nothing. */
export interface LiveNow {
  id?: string
  /** Type of the stream, for the decoder. */
  type?: string
  /** Number of the newest piece. */
  newest?: number
}
