import type { OnlineListReply, OnlineItem as Row } from '../../protocol/library'
import { storedJson, storeJson } from '../core/store'
import { listChanged } from '../playback/events'
import { _onlineBaseReady } from './bases'
import { _onlineUrl } from './channels'
import { _plCloudMapDrop } from './cloud_rows'
import { setLoadNotice } from './load_notice'
import { _libById, _libDispName, _libIsConnected, LIB_ACTIVE } from './registry'

/** A song of a library. `fkey` is the key of the song, as entries of the play list have it; `_lib` the library that
 *  the row belongs to, when it is not the active one. */
export type OnlineItem = Row & { fkey: string; _lib?: string }

/** The active library's songs, in the server's order. */
export const _plOnlineList: OnlineItem[] = []
/** Libraries whose list was read in this page's life. */
const _plOnlineOnce = new Set<string>()

const TIMEOUT_MS = 12_000
const cacheKey = (lib: string) => `zv_online_list_v1:${lib}`

export const _plOnlineMap = (items: readonly Row[]): OnlineItem[] =>
  items.map((item) => ({ ...item, fkey: `${item.name}|${item.size || 0}` }))

function show(items: readonly Row[], lib: string) {
  _plOnlineOnce.add(lib)
  _plOnlineList.splice(0, _plOnlineList.length, ..._plOnlineMap(items))
  _plCloudMapDrop()
}

/** Reads the active library's list, unless it was read before or `force` is set. */
export async function _plOnlineFetch(force = false, _background = false) {
  const lib = LIB_ACTIVE
  if (!force && _plOnlineOnce.has(lib) && _plOnlineList.length) return
  const name = _libDispName(_libById(lib)) || '云端曲库'
  if (!_libIsConnected(lib)) return
  const end = new AbortController()
  const timer = setTimeout(() => end.abort(), TIMEOUT_MS)
  setLoadNotice({ text: `📡️ 正在加载「${name}」…` })
  try {
    await _onlineBaseReady()
    const answer = await fetch(_onlineUrl('/api/online/list'), { signal: end.signal })
    const { ok, items = [], error }: OnlineListReply = await answer.json()
    if (!ok) throw new Error(error || '曲库接口异常')
    storeJson(cacheKey(lib), items)
    show(items, lib)
    setLoadNotice(null)
  } catch (error) {
    if (_plOnlinePrimeFromCache()) return setLoadNotice(null)
    const tip = `${error instanceof Error ? error.message : error}\n本地音乐/频谱不受影响。`
    setLoadNotice({ text: `⚠️ 无法连接「${name}」`, tip, way: 'retry' })
  } finally {
    clearTimeout(timer)
  }
  listChanged()
}

/** Fills an empty list from the stored copy; tells whether there is one. Asks no network and fires nothing. */
export function _plOnlinePrimeFromCache(): boolean {
  if (_plOnlineList.length) return true
  if (!_libIsConnected(LIB_ACTIVE)) return false
  const items = storedJson<Row[]>(cacheKey(LIB_ACTIVE), [], Array.isArray)
  if (items.length) show(items, LIB_ACTIVE)
  return items.length > 0
}
