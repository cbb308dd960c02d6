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

/** POST /api/skins/upload, with the document as it is. The author is whoever is logged in. */
export interface MarketUploadReply {
  ok: boolean
  id?: string
  error?: string
}

/** Only approved items are public. */
export type MarketStatus = 'pending' | 'approved' | 'rejected'

/** An upload as the owner sees it, with the reason of a refusal. */
export interface ReviewItem extends MarketItem {
  status: MarketStatus
  note: string
}

export interface ReviewListReply {
  ok: boolean
  data?: ReviewItem[]
  error?: string
}

/** POST /api/skins/review. Rejecting also takes an approved item down. */
export interface MarketReview {
  id: string
  /** "deleteAll": with everything of its account that has the same status. */
  action: 'approve' | 'reject' | 'delete' | 'deleteAll'
  reason: string
}

/** POST /api/share-doc: a text that the page wants to have as a download. */
export interface ShareDoc {
  text: string
  fname: string
}
export interface ShareDocReply {
  ok: boolean
  /** Where it can be fetched for a while. */
  url?: string
  error?: string
}
