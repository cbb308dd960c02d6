import { nameOf } from '../../../protocol/names'
import { isRecord } from '../../core/text'

// Looks travel as one JSON document: to an AI that makes a new one and back, through the market, and as files. Readers
// test the tag and the type, take the keys that they know, and hold each value to its limits.

const TAG = 'qz-dj'
const FORMAT = 2

export interface ModDocument {
  mod: string
  type: string
  format_version: number
  name: string
  /** What an AI has to know. Nothing here reads it. */
  docs: readonly string[]
  /** The keys that it may set. */
  schema: Record<string, SchemaEntry>
  /** Groups of controls. */
  meta: unknown
  config: Record<string, unknown>
}
export interface SchemaEntry {
  type: string
  min?: unknown
  max?: unknown
  step?: unknown
  options?: unknown
  [told: string]: unknown
}

const GUIDE = '制作文档（发给 AI）'
/** How the guide to a look begins: it has the form of one. */
export const headOf = (type: 'skin' | 'spec', what: string) => ({
  mod: TAG,
  type,
  format_version: FORMAT,
  name: `QiravoDJ · ${what}${GUIDE}`,
})

const KINDS = { skin: '皮肤 ', spec: '频谱' }

/** By these the language itself turns a value into a text or a number. One with its own would stop whoever writes it
 *  anywhere, at every start. */
const RESERVED = ['toString', 'valueOf', '__proto__']
function tame(value: unknown) {
  if (typeof value !== 'object' || value === null) return
  for (const key of RESERVED) if (Object.hasOwn(value, key)) delete (value as Record<string, unknown>)[key]
  for (const one of Object.values(value)) tame(one)
}

/** The document, if it is one of that type; else it throws that, for the user. */
export function docOf(value: unknown, type: keyof typeof KINDS) {
  tame(value)
  if (isRecord(value) && value.mod === TAG && value.type === type) return value
  throw new Error(`不是QiravoDJ${KINDS[type]}Mod，缺少 mod/type 标识`)
}

/** What its maker calls it. Some leave the guide's name there. */
export function ownName(doc: Record<string, unknown>) {
  const name = nameOf(doc.name).trim()
  return name.endsWith(GUIDE) ? '' : name
}
export const nameIn = (doc: Record<string, unknown>) => ownName(doc).slice(0, 24)

/** What every pack says about itself. A document without a name gets `kind` and the time. */
export function packHead(doc: Record<string, unknown>, kind: string, count: number) {
  const now = new Date()
  const time = now.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' }).slice(0, 5)
  return {
    name: nameIn(doc) || `${kind} ${time}`,
    ts: now.toLocaleString().slice(0, 16),
    note: `${count} 项`,
  }
}

export interface Imported {
  name: string
  /** False when it will be gone after a restart. */
  fits: boolean
}
