import type { DBSchema } from 'idb'

// Songs, lists and spectra live in one database with explicit keys. The page opens it and makes its stores; the
// service worker reads it too.

export const IDB_NAME = 'zelvori'
export const IDB_VER = 2
export const STORES = ['files', 'meta', 'spec'] as const
export type StoreName = (typeof STORES)[number]

export interface Schema extends DBSchema {
  files: { key: string; value: unknown }
  meta: { key: string; value: unknown }
  spec: { key: string; value: unknown }
}
