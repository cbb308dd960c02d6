/** What the owner should look at. "bad" before "warn". */
export interface PanelAlert {
  level: 'bad' | 'warn'
  text: string
}

/** One moment of the last ten minutes. */
export interface PanelHistoryPoint {
  /** Per cent. */
  cpu: number | null
  mem: number | null
  /** Bytes a second. */
  net: number
  /** Players that report. */
  cl: number
}

export interface RecogSummary {
  /** Unix seconds of the last one, 0 for none yet. */
  last_at: number
  last_type: string
  last_title: string
  last_ms: number
  ok: number
  unverified: number
  fail: number
}

/** A player that reports, as its heartbeats tell. */
export interface PanelClientRow {
  /** Short name to show. */
  cid: string
  cidFull: string
  ver: string
  ip: string
  song: string
  spec: string
  playing: boolean
  /** Seconds since its last heartbeat. */
  age: number
  /** There is a diagnostics snapshot of it. */
  hasDiag: boolean
}

export interface PanelErrorRow {
  /** Epoch ms. */
  at: number
  cid: string
  ver: string
  msg: string
  src: string
}

/** GET /panel/data. Sizes in bytes, ages in seconds. */
export interface PanelData {
  ok: true
  version: string
  pid: number
  port: number
  wsPort: number
  /** Unix seconds. */
  now: number
  alerts: PanelAlert[]
  clientCount: number
  /** WebSocket connections of the desktop link. */
  httpClients: number
  /** Address from outside, "" without one. */
  mediaBase: string
  /** Negative for unknown. */
  cpolarAge: number
  logs: { cf?: number }
  lanIp: string
  net: { totalBytes: number; bps: number }
  cpu: number | null
  memTotal: number
  memAvail: number
  diskTotal: number
  diskFree: number
  onlineDir: string
  uptimeSec: number
  onlineCount: number
  onlineBytes: number
  specReady: number
  specStream: number
  recog: RecogSummary
  acr: boolean
  audd: boolean
  /** A point every 5 s, oldest first. */
  history: PanelHistoryPoint[]
  clients: PanelClientRow[]
  /** Oldest first. */
  errors: PanelErrorRow[]
}

/** GET /panel/client-diag?cid= */
export interface ClientDiagReply {
  ok: boolean
  diag?: unknown
  error?: string
}

/** Who may read a library: everybody, every account, or the accounts named. */
export type AclMode = 'off' | 'registered' | 'allowlist'
export interface Acl {
  mode: AclMode
  allow: string[]
}

/** A device that has fetched the list or songs. */
export interface LibDeviceRow {
  /** Account that it named, "" for none. */
  name: string
  ip: string
  ua: string
  /** Unix seconds. */
  first: number
  last: number
  hits: number
}

export interface LibSongRow {
  id: string
  name: string
  size: number
  /** Bytes of its spectrum table, 0 without one. */
  specGz: number
  hasLyric: boolean
  /** Its `SongKey`. */
  fkey: string
  /** Unix seconds, 0 without a lyric. */
  lyricAt: number
}

/** GET /api/lib/data?have=: `songs` is left out when it is still what the mark in `have` stands for. */
export interface LibPanelData {
  ok: true
  /** Comes with a refusal: the folder is there and empty, and only the owner knows whether a drive is away. */
  isEmpty?: boolean
  songCount: number
  songBytes: number
  specReady: number
  lyricCount: number
  deviceCount: number
  /** Devices seen in the last two minutes. */
  deviceOnline: number
  acl: Acl
  /** Where people reach the library. */
  address: string
  version: string
  /** Unix seconds. */
  now: number
  accounts: string[]
  devices: LibDeviceRow[]
  songs?: LibSongRow[]
  songsMark: string
}

/** GET /api/lib/lyric?id= */
export interface LibLyricReply {
  ok: boolean
  cur?: { lrc?: string } | null
  error?: string
}

/** POST /api/lib/lyric. An empty `lrc` removes the stored lyric. */
export interface LibLyricSave {
  id: string
  lrc: string
  title?: string
  artist?: string
}
