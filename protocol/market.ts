/** What people share: forms of the wave, backgrounds, MilkDrop presets. */
export type MarketKind = 'spec' | 'bg' | 'milk'

export interface MarketItem {
  id: string
  kind: MarketKind
  name: string
  author: string
  /** Bytes of its document. */
  size: number
  /** When it was uploaded, as text to show. */
  ts: string
}

export interface MarketListReply {
  ok: boolean
  data?: MarketItem[]
  error?: string
}

export interface MarketModReply {
  ok: boolean
  mod?: Record<string, unknown>
  /** Of a document that holds several. */
  pack?: { name: string }
  error?: string
}
