import { clamp, isRecord } from '../core/text'

// The values of a scene. A scene may come from anyone, so nothing in it is taken for granted: what cannot be read counts
// as missing.

/** What the music and the look are in this frame. */
export interface ModFrameSpec {
  bass: number
  mid: number
  treble: number
  level: number
  gate: number
  /** Lowest first. */
  bands: ArrayLike<number>
  /** The skin's variables, by name. */
  vars: Readonly<Record<string, unknown>>
  /** The surface in layout pixels. */
  W: number
  H: number
}

const LEVELS = ['bass', 'mid', 'treble', 'level', 'gate'] as const
export const SRC_KEYS: readonly string[] = [...LEVELS, 'band', 'var']

/** No number is longer. One of a million digits would be read again in each frame. */
const DIGITS = 40

export const clamp01 = (value: number) => clamp(value, 0, 1)

/** A number as authors write it: 3, "3", null, true. */
export function num(value: unknown, otherwise: number) {
  if (value === undefined || (value !== null && typeof value === 'object')) return otherwise
  if (typeof value === 'string' && value.length > DIGITS) return otherwise
  const number = Number(value)
  return Number.isFinite(number) ? number : otherwise
}

/** Both ends belong to it. */
function _bandAvg(bands: ArrayLike<number>, from: number, to: number) {
  if (!bands.length) return 0
  const band = (value: number) => clamp(Math.trunc(value), 0, bands.length - 1)
  const first = band(from)
  const last = Math.max(first, band(to))
  let sum = 0
  for (let i = first; i <= last; i++) sum += bands[i] as number
  return sum / (last - first + 1)
}

export function _srcVal(spec: ModFrameSpec | undefined, src: unknown): number {
  if (!spec) return 0
  if (isRecord(src)) {
    if ('var' in src) {
      const value = Number.parseFloat(String(spec.vars?.[String(src.var)]).slice(0, DIGITS))
      return Number.isFinite(value) ? value : 0
    }
    if ('band' in src) {
      const [from, to] = Array.isArray(src.band) ? src.band : []
      return clamp01(_bandAvg(spec.bands ?? [], num(from, 0), num(to, 0)))
    }
    return typeof src.src === 'string' ? _srcVal(spec, src.src) : 0
  }
  const name = LEVELS.find((one) => one === src)
  return name ? clamp01(num(spec[name], 0)) : 0
}

/** A property's value now. `own` is its fixed one. */
export function _bindVal(bind: unknown, spec: ModFrameSpec | undefined, own: number) {
  if (typeof bind === 'number') return num(bind, own)
  if (!isRecord(bind)) return own
  const [i0, i1] = Array.isArray(bind.in) ? bind.in : []
  const from = num(i0, 0)
  const [o0, o1] = Array.isArray(bind.out) ? bind.out : [own, bind.out]
  const low = num(o0, own)
  let t = clamp01((_srcVal(spec, bind.src) - from) / (num(i1, 1) - from || 1))
  if (bind.curve === 'pow') t **= num(bind.pow, 1)
  else if (bind.curve === 'inv') t = 1 - t
  else if (bind.curve === 'smooth') t = t * t * (3 - 2 * t)
  return num(low + (num(o1, own) - low) * t, own)
}
