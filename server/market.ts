import { randomUUID } from 'node:crypto'
import type { MarketItem, MarketKind } from '../protocol/market'
import type { Accounts } from './accounts'
import { Refusal, type Routes } from './http'
import type { Store } from './store'

const KINDS: readonly string[] = ['spec', 'bg', 'milk'] satisfies MarketKind[]
export const isMarketKind = (kind: unknown): kind is MarketKind => KINDS.includes(String(kind))

/** Nobody but its author sees an item that is pending or rejected. */
export type MarketStatus = 'pending' | 'approved' | 'rejected'

interface Row {
  id: string
  kind: MarketKind
  name: string
  author: string
  size: number
  at: number
  status: MarketStatus
}

export type Market = ReturnType<typeof createMarket>

const COLUMNS = 'id, kind, name, author, size, at, status'
/** The day, as the house's clock has it. */
const day = (at: number) => new Date(at).toLocaleDateString('sv-SE')
const itemOf = ({ id, kind, name, author, size, at }: Row): MarketItem => ({
  id,
  kind,
  name,
  author,
  size,
  ts: day(at),
})

/** The market's one store, for everything that people share. */
export function createMarket(store: Store) {
  return {
    /** What everybody may see of a kind, the newest first. */
    list: (kind: MarketKind) =>
      store
        .all<Row>(
          `select ${COLUMNS} from market where kind = ? and status = 'approved' order by at desc, rowid desc`,
          kind,
        )
        .map(itemOf),
    /** The document of an approved item, as JSON text. */
    document: (id: string) =>
      store.get<{ name: string; doc: string }>(
        `select name, doc from market where id = ? and status = 'approved'`,
        id,
      ),
    add(
      item: { kind: MarketKind; name: string; author: string; doc: object },
      status: MarketStatus = 'pending',
    ) {
      const id = randomUUID()
      const doc = JSON.stringify(item.doc)
      store.run(
        'insert into market (id, kind, name, author, size, at, status, doc) values (?, ?, ?, ?, ?, ?, ?, ?)',
        id,
        item.kind,
        item.name,
        item.author,
        Buffer.byteLength(doc),
        Date.now(),
        status,
        doc,
      )
      return id
    },
  }
}

/** A document with several presets is installed as a pack under the item's name. */
const isPack = ({ config }: { config?: { presets?: unknown } }) =>
  typeof config?.presets === 'object' && config.presets !== null && !Array.isArray(config.presets)

export function marketRoutes(market: Market, accounts: Accounts): Routes {
  return {
    'GET /api/skins/list': (call) => {
      accounts.mustUser(call)
      const kind = call.query.get('kind') ?? 'spec'
      if (!isMarketKind(kind)) throw new Refusal(400, '市场没有这一类')
      return { ok: true, data: market.list(kind) }
    },
    'GET /api/skins/mod': (call) => {
      accounts.mustUser(call)
      const found = market.document(call.query.get('id') ?? '')
      if (!found) throw new Refusal(404, '市场里没有这一项，可能已下架')
      const mod = JSON.parse(found.doc)
      return isPack(mod) ? { ok: true, mod, pack: { name: found.name } } : { ok: true, mod }
    },
  }
}
