import { _eqGains, type EqCurve, toCurve, useCurve } from '../../audio/eq'
import { _peqBands, _peqSanitize, type PeqBand, usePeq } from '../../audio/peq'

// Curves as one line of text, to be sent to a friend:
//
//   ZVEQ1:4,5,3,1,-1,-2,0,2,4,4                            ten gains in dB, lowest band first
//   ZVPEQ1:60,1,0;230,1,0;910,1,0;3600,1,0;14000,1,0       five bands: Hz, Q, dB

const EQ = 'ZVEQ1:'
const PEQ = 'ZVPEQ1:'
const BANDS = 5

/** A missing number counts as 0; no sign but the minus, no exponent. */
const FIELD = /^\s*(-?(\d+\.?\d*|\.\d+))?\s*$/

/** The numbers behind the prefix, in groups; null for anything else than so many of so many. */
function read(code: unknown, prefix: string, groups: number, each: number): number[][] | null {
  const text = String(code ?? '').trim()
  if (text.slice(0, prefix.length).toUpperCase() !== prefix) return null
  const parts = text.slice(prefix.length).split(';')
  const numbers = parts.map((part) =>
    part.split(',').map((field) => (FIELD.test(field) ? +field : Number.NaN)),
  )
  const fits = numbers.length === groups && numbers.every((group) => group.length === each)
  return fits && numbers.flat().every(Number.isFinite) ? numbers : null
}

export const _eqShareEncode = (gains?: readonly unknown[] | null) =>
  EQ + toCurve(Array.isArray(gains) ? gains : _eqGains()).join()

export function _eqShareDecode(code: unknown): EqCurve | null {
  const [gains] = read(code, EQ, 1, 10) ?? []
  return gains ? toCurve(gains) : null
}

/** Makes the gains the custom curve, and selects it. */
export function _eqShareApply(gains: readonly unknown[]): true {
  useCurve(gains)
  return true
}

export function _peqShareEncode(bands?: readonly unknown[] | null) {
  const given = Array.isArray(bands) ? bands : _peqBands
  const groups = Array.from({ length: BANDS }, (_, i) => {
    const { f, q, g } = i < given.length ? _peqSanitize(given[i], i) : { f: 60, q: 1, g: 0 }
    return [f, q, g].join()
  })
  return PEQ + groups.join(';')
}

export function _peqShareDecode(code: unknown): PeqBand[] | null {
  const groups = read(code, PEQ, BANDS, 3)
  return groups?.map(([f, q, g], i) => _peqSanitize({ f, q, g }, i)) ?? null
}

export function _peqShareApply(bands: readonly unknown[]): true {
  // What the text would say of them: five, and each within its limits.
  usePeq(_peqShareDecode(_peqShareEncode(bands)) ?? [])
  return true
}
