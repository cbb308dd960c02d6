import type { RealtimeChain } from '../audio/chain'
import { FFT_BINS, type SpectrumFrame } from '../audio/features'
import { _idb, _idbReq } from '../core/db/db'
import { storedFlag, storeFlag } from '../core/store'
import { copiesDeleted } from '../songs/events'
import { _plLibReady } from '../storage/library_ready'
import { _bsPline, _bsZero } from './band_pipeline'

// A song's frames, stored: the spectrum moves with the song's time alone while the element plays natively. Library
// servers make the tables (`remote_tables`).

export const SPEC_FPS = 30
/** Records of any other version count as missing. */
export const SPEC_ALGO_VER = 6
const SPEC_SEG_SEC = 30

export interface SpectrumTable {
  /** The song, as `_plKey` names it. */
  key: string
  fps: number
  /** Number of frames. */
  n: number
  /** 64 bytes a frame, lowest band first; 255 is 1. */
  frames: Uint8Array
  /** 1 for each frame that is there; null when all are. */
  valid: Uint8Array | null
  srv: boolean
}

/** What the store holds under a song's key. */
export interface SpectrumRecord {
  v: number
  fps: number
  n: number
  frames?: ArrayBuffer
  /** Incomplete, and so never drawn: a server's table on its way, or a capture of an older version. */
  p?: boolean
  rt?: boolean
  srv?: boolean
  /** 1 for each chunk whose own record is stored. */
  chunks?: ArrayBuffer
  valid?: ArrayBuffer
}

/** The table of the current song, or of the one before until the new one's is looked for. */
export let _specCur: SpectrumTable | null = null
export function setSpecCur(table: SpectrumTable | null) {
  _specCur = table
}

export function startSpectrumTables() {
  copiesDeleted.on((keys) => void _specDeleteAll(...keys))
  void _plLibReady.then(dropCaptures)
}

const NO_CAPTURES = 'zv_spec_no_rt'

/** Older versions stored what they measured of every song. Nobody reads that. */
async function dropCaptures() {
  if (!_idb || storedFlag(NO_CAPTURES)) return
  const done = await _idbReq('spec', 'readwrite', async (store) => {
    for (let cursor = await store.openCursor(); cursor; cursor = await cursor.continue())
      if ((cursor.value as SpectrumRecord).rt) await cursor.delete()
    return true
  }).catch(() => false)
  if (done) storeFlag(NO_CAPTURES, true)
}

export const isComplete = (record: SpectrumRecord | undefined) =>
  !!record?.frames && record.n > 0 && record.v === SPEC_ALGO_VER && !record.p && !record.rt

export const framesPerChunk = (fps: number) => Math.max(1, Math.round(SPEC_SEG_SEC * fps))
export const _specChunkCount = (n: number, fps: number) => Math.max(1, Math.ceil(n / framesPerChunk(fps)))
export const _specSegKey = (key: string, chunk: number) => `seg:${key}:${chunk}`

export async function _specDeleteAll(...keys: string[]) {
  if (!_idb || !keys.length) return
  const chunks = (key: string) => IDBKeyRange.bound(`seg:${key}:`, `seg:${key}:\uffff`)
  await _idbReq('spec', 'readwrite', (store) =>
    Promise.all(
      keys.flatMap((key) => [key, `specpg_${key}`, chunks(key)]).map((record) => store.delete(record)),
    ),
  ).catch(() => {})
}

const looked = new Float32Array(FFT_BINS)

/** The frame at a second of the song, between its two neighbours. While parts are missing, the nearest frame that is
 *  there. Good until the next call. */
export function _specFrameAt(sec: number): SpectrumFrame {
  const at = _specCur ? sec * _specCur.fps : -1
  if (!_specCur?.n || !(at >= 0)) return _bsZero
  const { n, frames, valid } = _specCur
  let below = Math.min(n - 1, Math.floor(at))
  let above = Math.min(n - 1, below + 1)

  if (valid && !(valid[below] && valid[above])) {
    above = below
    while (below >= 0 && !valid[below]) below--
    while (above < n && !valid[above]) above++
    if (below < 0 && above >= n) return _bsZero
    if (below < 0) below = above
    if (above >= n) above = below
  }

  const share = above === below ? 0 : Math.min(1, at - below)
  for (let i = 0; i < FFT_BINS; i++) {
    const low = frames[below * FFT_BINS + i] as number
    const high = frames[above * FFT_BINS + i] as number
    looked[i] = (low + (high - low) * share) / 255
  }
  return looked
}

/** The frame of what sounds in the realtime chain now. */
export function measureChain({ an, db }: RealtimeChain): SpectrumFrame {
  an.getFloatFrequencyData(db)
  return _bsPline(db)
}
