/** One entry of a page's run log. */
export interface RunLogEntry {
  /** Wall-clock time, ms. */
  t: number
  /** Time since the page was opened, ms. */
  up: number
  /** Kind, at most 20 characters. */
  k: string
  /** Detail, at most 180 characters. */
  d: string
}

/** POST /api/client/param, when a page is hidden or left, and after a restart. No reply is read. */
export interface RunLogReport {
  cid: string
  ver: string
  ua: string
  prevSession: true
  prevLog: RunLogEntry[]
  tag: string
}

export interface ClientErrorEntry {
  at: number
  msg: string
  /** Address and line of the script, or "promise". */
  src: string
}

/** POST /api/client/param, every 10 s. */
export interface HeartbeatBody {
  cid: string
  ver: string
  ua: string
  playing: boolean
  song: string
  /** Where the spectrum comes from: "decode", "rt" or "". */
  spec: string
  errors: ClientErrorEntry[]
  runLog: RunLogEntry[]
  /** Longest time the page was blocked, ms, and how often that happened. */
  jankWorst: number
  jankN: number
}

export interface HeartbeatReply {
  /** When an operator last asked for a diagnostics snapshot, ms; 0 for never. */
  wantDiag?: number
  /** An operator looks at the players just now. */
  watched?: boolean
}

/** POST /api/client/diag. */
export interface DiagnosticsUpload {
  cid: string
  ver: string
  diag: Record<string, unknown>
}
