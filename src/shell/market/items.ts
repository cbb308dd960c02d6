import type { MarketItem, MarketKind } from '../../../protocol/market'
import { nameOf } from '../../../protocol/names'
import { setText } from '../../core/controls'
import { copyOf, part } from '../../core/markup'
import { _accApi } from '../../core/server/account'
import { ask } from '../../core/server/ask'
import { _skFmtSize } from '../../core/text'

// What the markets of skins and of MilkDrop visuals have in common: their requests, and the card of an item.

/** What the button of a card says. */
export const GET = '⬇ 下载并使用'
export const GETTING = '下载中…'

/** A pack may be large, and the line slow. */
const DOWNLOAD_MS = 120_000

/** All public items of a kind. */
export async function marketList(kind: MarketKind): Promise<MarketItem[]> {
  const { value } = await ask(_accApi, 'GET /api/skins/list', { query: { kind } })
  if (!value?.ok) throw new Error(value?.error || '服务器没有返回列表')
  return (value.data ?? []).map((item) => ({ ...item, name: nameOf(item.name), author: nameOf(item.author) }))
}

/** The document of an item; with the pack's name, "" unless it holds several. */
export async function marketMod(id: string) {
  const { value } = await ask(_accApi, 'GET /api/skins/mod', { query: { id }, ms: DOWNLOAD_MS })
  if (!value?.ok || !value.mod) throw new Error(value?.error || '下载失败')
  return { mod: value.mod, pack: nameOf(value.pack?.name) }
}

/** A wave, a night sky, a spiral. */
const ART: Readonly<Record<MarketKind, string>> = {
  spec: 'M0 38c24 0 28-17 46-17s20 9 38 9 22-22 40-22 18 30 36 30M0 38c24 0 28 17 46 17s20-9 38-9 22 22 40 22 18-30 36-30M0 38h160',
  bg: 'M24 14h.1M52 34h.1M88 12h.1M138 26h.1M112 50h.1M30 58h.1M70 62h.1M148 62h.1M64 22 38 34M124 10 96 23M106 34 62 54M58 8 44 14',
  milk: 'M80 38c2-5 10-4 11 2s-8 12-16 9-13-14-7-22 20-11 31-4 15 25 6 37-34 16-49 5-19-36-6-52 44-20 64-6M80 38c-2 5-10 4-11-2',
}

/** A hue for each name, always the same. */
const hueOf = (name: string) => [...name].reduce((sum, char) => (sum * 31 + char.charCodeAt(0)) % 360, 7)

export function marketCard(item: MarketItem, get: (item: MarketItem, button: HTMLButtonElement) => void) {
  const card = copyOf('marketCard')
  const [author, rest] = card.querySelectorAll('.mkt-meta > span')
  const button = part<HTMLButtonElement>('.btn', card)
  const name = item.name || '(无名)'
  part('.mkt-art', card).style.setProperty('--h', String(hueOf(name)))
  card.querySelector('path')?.setAttribute('d', ART[item.kind] ?? ART.spec)
  setText(part('.mkt-name', card), name)
  setText(author ?? null, `作者 ${item.author || '匿名'} ·\u00a0`)
  setText(rest ?? null, _skFmtSize(item.size) + (item.ts ? ` · ${item.ts}` : ''))
  setText(button, GET)
  button.onclick = () => get(item, button)
  return card
}
