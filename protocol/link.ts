import type { LyricCandidate } from './recognition'

/** What the page says on the desktop program's WebSocket, as JSON texts. */
export type PageMessage =
  | { type: 'recognize' }
  | { type: 'lookup_lyrics'; query: string }
  | { type: 'pick_candidate'; token: string; cid: string }
  | { type: 'expand_lyric_pool'; title: string }
  | { type: 'auto_lock_config'; enabled: boolean }
  /** Whether it draws the frames. They come until it says no. Who wants them is told what is sung, too. */
  | { type: 'frames'; wanted: boolean }
  /** Stretches of the server's audio clock in which it must not recognise by itself; kept for `ttl` seconds. */
  | { type: 'auto_lock_suppress'; ranges: [number, number][]; ttl: number }

/** Sound as it is now: 64 bands from 0 to 1, and the server's running audio clock in seconds. */
export interface FrameMessage {
  type: 'frame' | 'level'
  spectrum?: number[]
  /** Other names under which servers send them. */
  spec?: number[]
  frame?: number[]
  /** Nothing plays: it is only a test tone. */
  tone?: boolean
  at?: number
}

export interface LyricsMessage {
  type: 'lyrics'
  source?: string
  title?: string
  artist?: string
  lrc?: string
  /** Song second now; without it the lyrics start at the server's audio clock. */
  audio_offset_sec?: number
}

export interface LyricChoiceMessage {
  type: 'lyric_choice'
  /** Goes back with a pick. */
  token?: string
  candidates?: LyricCandidate[]
  recommended_cid?: string | number
  title?: string
  artist?: string
  query_mismatch?: boolean
}

interface StatusMessage {
  type: 'status'
  audd_configured: boolean
  acr_configured: boolean
  auto_lock_enabled?: boolean
  auto_lock_grace?: number
  auto_lock_next_at_audio?: number
}

/** What the server says. */
export type LinkMessage =
  | FrameMessage
  | LyricsMessage
  | LyricChoiceMessage
  | StatusMessage
  /** With `msg` a search, for which nothing is recorded. */
  | { type: 'recognize_started'; msg?: string }
  | { type: 'recognize_failed' | 'recognize_unverified'; msg?: string }
  | { type: 'auto_lock_ack'; enabled: boolean; grace?: number; next_at_audio?: number }
  | { type: 'auto_lock_tick' | 'auto_lock_resumed'; next_at_audio?: number }
  | { type: 'auto_lock_changed'; title?: string }
  | { type: 'auto_lock_same' | 'auto_lock_started' }
  | { type: 'auto_lock_failed'; fail_count?: number; fail_max?: number; msg?: string }
  | { type: 'auto_lock_dj_mode'; msg?: string }
