import { keep } from '../core/db/kept'
import { event } from '../core/events'
import { pageHidden, pageLeft } from '../core/page_life'
import { onStoredElsewhere, storedJson } from '../core/store'
import { clamp } from '../core/text'
import { audioCtx } from './context'
import { FILTER_GLIDE, glideTo } from './glide'

/** One freely set band: centre in Hz, quality, gain in dB. */
export interface PeqBand {
  f: number
  q: number
  g: number
}

export const _PEQ_FREQS = [60, 230, 910, 3600, 14000] as const
const _PEQ_STORE = 'zv_peq_v1'
const SAVE_MS = 300

const defaults = (): PeqBand[] => _PEQ_FREQS.map((f) => ({ f, q: 1, g: 0 }))

export let _peqBands: readonly Readonly<PeqBand>[] = defaults()
let _peqNodes: { ctx: BaseAudioContext; nodes: BiquadFilterNode[] } | null = null
let _peqSaveT = 0
/** Both equalisers pass the sound on unchanged: `_eqSetBypass` says so. */
let bypass = false

/** A band is another than before: whoever shows the bands, or whether they act, paints it. */
export const peqChanged = event('peqChanged')

declare global {
  interface Window {
    /** The panel adds what it can do. */
    __zvPeq: typeof hook & { show?(): void; close?(): void; paint?(): void }
  }
}

const hook = {
  bands: () => _peqBands.map((band) => ({ ...band })),
  setBand: _peqSet,
  reset: _peqReset,
  apply: _applyPeq,
  flush: _peqSaveNow,
  reload: _peqLoad,
  active: _peqActive,
  ready: () => !!_peqNodes && _peqNodes.ctx === audioCtx,
  nodes: () =>
    _peqNodes?.nodes.map(({ frequency, Q, gain }) => ({ f: frequency.value, q: Q.value, g: gain.value })) ??
    null,
}

export function startPeq() {
  _peqLoad()
  onStoredElsewhere([_PEQ_STORE], () => _peqSaveT || _peqLoad())
  pageHidden.on(flushPeq)
  pageLeft.on(flushPeq)
  window.__zvPeq = hook
}

const LIMITS: Record<keyof PeqBand, (value: number) => number> = {
  f: (f) => clamp(f, 20, 20000),
  q: (q) => clamp(Math.round(q * 10) / 10, 0.3, 8),
  g: (g) => clamp(Math.round(g * 2) / 2, -12, 12) + 0,
}

/** Copies into the band what the patch holds of usable numbers. */
function patchBand(band: PeqBand, patch: unknown) {
  const given = (patch ?? {}) as Partial<Record<keyof PeqBand, unknown>>
  for (const key of ['f', 'q', 'g'] as const) {
    const value = Number(given[key] ?? Number.NaN)
    if (Number.isFinite(value)) band[key] = LIMITS[key](value)
  }
  return band
}

/** A valid band from anything: what is unusable takes its default. */
export const _peqSanitize = (band: unknown, i: number): PeqBand =>
  patchBand({ f: _PEQ_FREQS[i] ?? 1000, q: 1, g: 0 }, band)

function _peqLoad() {
  const kept = storedJson<unknown[]>(_PEQ_STORE, [], Array.isArray)
  use(kept.length === _PEQ_FREQS.length ? kept.map(_peqSanitize) : defaults())
}

function use(bands: readonly PeqBand[]) {
  _peqBands = bands
  _applyPeq()
  peqChanged()
}

export function _peqSet(i: number, patch: Partial<PeqBand>): boolean {
  const band = _peqBands[Math.trunc(i)]
  if (!band) return false
  use(_peqBands.map((one) => (one === band ? patchBand({ ...band }, patch) : one)))
  _peqSave()
  return true
}

/** All five at once. */
export function usePeq(bands: readonly PeqBand[]) {
  use(bands)
  _peqSaveNow()
}

export function _peqReset(): true {
  usePeq(defaults())
  return true
}

export function _peqActive(): boolean {
  return _peqBands.some((band) => Math.abs(band.g) > 0.01)
}

const gainOf = (band: PeqBand) => (bypass ? 0 : band.g)

export function bypassPeq(on: boolean) {
  bypass = on
  _applyPeq()
}

function _applyPeq(): boolean {
  if (!_peqNodes) return false
  for (const [i, band] of _peqBands.entries()) {
    const node = _peqNodes.nodes[i]
    if (!node) continue
    for (const [param, value] of [
      [node.frequency, band.f],
      [node.Q, band.q],
      [node.gain, gainOf(band)],
    ] as const)
      glideTo(param, node.context, value, FILTER_GLIDE)
  }
  return true
}

/** The five filters on that context, made once: changes reach them as they happen. */
export function _ensurePeq(ctx: BaseAudioContext): BiquadFilterNode[] | null {
  if (_peqNodes?.ctx === ctx) return _peqNodes.nodes
  try {
    const nodes = _peqBands.map(
      (band) =>
        new BiquadFilterNode(ctx, { type: 'peaking', frequency: band.f, Q: band.q, gain: gainOf(band) }),
    )
    nodes.reduce((from, to) => from.connect(to) as BiquadFilterNode)
    _peqNodes = { ctx, nodes }
  } catch {
    _peqNodes = null
  }
  return _peqNodes?.nodes ?? null
}

/** A burst of changes, a drag for example, is written once. */
function _peqSave() {
  _peqSaveT ||= window.setTimeout(_peqSaveNow, SAVE_MS)
}

function _peqSaveNow() {
  clearTimeout(_peqSaveT)
  _peqSaveT = 0
  keep(_PEQ_STORE, _peqBands)
}

/** Stores a change that still waits for it. */
export function flushPeq() {
  if (_peqSaveT) _peqSaveNow()
}
