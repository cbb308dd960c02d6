import { databaseLost } from '../core/db/db'
import { keep } from '../core/db/kept'
import { onStoredElsewhere, storedJson } from '../core/store'
import { isRecord } from '../core/text'
import { listChanged } from './events'
import { _plKey } from './key'
import type { PlaylistItem } from './list'

// Title and artist as shown, from the file's tags or the user's hand. A layer of its own: the song's name is half of
// its key and never changes.

const KEY = 'zv_tags_v1'
const MOST = 800
const MOST_CHARS = 120
const REFRESH_MS = 400

export interface SongTags {
  t: string
  a: string
  al: string
  /** When it was saved, ms; 0 when unknown. */
  ts: number
  /** The user wrote it: what files say of themselves never takes its place. */
  own?: true
}

const known = new Map<string, SongTags>()
export const _zvTags: ReadonlyMap<string, SongTags> = known
/** Counts the changes: what was made of titles and artists holds until it moves on. */
export let tagsRevision = 0
let refreshTimer = 0

type Fields = Partial<Record<'t' | 'a' | 'al', unknown>>
const tagsOf = ({ t, a, al }: Fields, ts: number): SongTags | null => {
  const text = (value: unknown) => (value == null ? '' : String(value))
  const tags = { t: text(t), a: text(a), al: text(al), ts }
  return tags.t || tags.a || tags.al ? tags : null
}

function read() {
  tagsRevision++
  known.clear()
  for (const [key, value] of Object.entries(storedJson(KEY, {}, isRecord)).slice(0, MOST)) {
    const tags = isRecord(value) && tagsOf(value, Number(value.ts) || 0)
    if (!tags) continue
    if (isRecord(value) && value.own) tags.own = true
    known.set(key, tags)
  }
}

declare global {
  interface Window {
    __zvTagSave: typeof __zvTagSave
    __zvTagDel: typeof __zvTagDel
  }
}

export function startTags() {
  Object.assign(window, { __zvTagSave, __zvTagDel })
  read()
  databaseLost.on(save)
  onStoredElsewhere([KEY], () => {
    read()
    listChanged()
  })
}

const save = () => keep(KEY, Object.fromEntries(_zvTags))

/** Stores what is known of a song; false when that is nothing. `own`: the user wrote it. */
export function __zvTagSave(key: string, fields: Fields, own = known.get(key)?.own): boolean {
  const tags = key && fields ? tagsOf(fields, Date.now()) : null
  if (!tags) return false
  for (const field of ['t', 'a', 'al'] as const) tags[field] = tags[field].slice(0, MOST_CHARS)
  if (own) tags.own = true
  known.set(key, tags)
  tagsRevision++
  while (_zvTags.size > MOST) {
    const read = [..._zvTags].filter(([, one]) => !one.own)
    const [oldest] = (read.length ? read : [..._zvTags]).reduce((a, b) => (b[1].ts < a[1].ts ? b : a))
    known.delete(oldest)
  }
  save()
  // A scan saves hundreds in a row: the lists draw once.
  clearTimeout(refreshTimer)
  refreshTimer = window.setTimeout(listChanged, REFRESH_MS)
  return true
}

/** The caller draws the lists again. */
export function __zvTagDel(key: string): boolean {
  const had = known.delete(key)
  tagsRevision++
  if (had) save()
  return had
}

export const _zvTag = (item: PlaylistItem | null | undefined) => (item && _zvTags.get(_plKey(item))) || null
export const _zvTitle = (item: PlaylistItem) => _zvTag(item)?.t || item.title || item.name || ''
export const _zvArtist = (item: PlaylistItem) => _zvTag(item)?.a || item.artist || ''
