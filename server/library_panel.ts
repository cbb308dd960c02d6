import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { Acl, LibLyricSave, LibPanelData, LibSongRow } from '../protocol/panel'
import type { ReadingRule } from './access'
import { clientAddress, isOfHouse } from './address'
import { type Call, nameOf, Refusal, type Routes, readJson, sendJsonText, textOf } from './http'
import { LIBRARY, type Locks } from './locks'
import type { Owner } from './owner'
import { keyOf } from './song'
import type { Songs } from './songs'
import type { Spectra } from './spectra'
import type { Visitors } from './visitors'

declare const VERSION: string

const ONLINE = 120
/** Tells the marks of this run from those of others. */
const run = Date.now().toString(36)

interface Parts {
  songs: Songs
  spectra: Spectra
  locks: Locks
  owner: Owner
  rule: ReadingRule
  visitors: Visitors
  /** Where people reach the library. */
  address: () => string
  /** Names offered for the list of those who may read. */
  accounts: () => string[]
}

/** What the owner's library page asks for. */
export function libraryPanelRoutes({
  songs,
  spectra,
  locks,
  owner,
  rule,
  visitors,
  address,
  accounts,
}: Parts): Routes {
  async function find(id: unknown) {
    if (!songs.get(textOf(id))) await songs.update()
    const song = songs.get(textOf(id))
    if (!song) throw new Refusal(404, '曲库里没有这首歌')
    return song
  }

  /** What the songs were when they were last asked for: twenty thousand are three megabytes. */
  let made: Pick<LibPanelData, 'songCount' | 'songBytes' | 'specReady' | 'lyricCount' | 'songsMark'> & {
    json: Buffer
  } = { songCount: 0, songBytes: 0, specReady: 0, lyricCount: 0, songsMark: '', json: Buffer.from('[]') }

  async function look() {
    await songs.update()
    const tables = await spectra.sizes()
    const lyrics = locks.lyrics()
    const songsMark = [run, songs.version(), tables.changed, lyrics.version].join('-')
    if (made.songsMark === songsMark) return made
    const rows = songs.all().map((song): LibSongRow => {
      const fkey = keyOf(song)
      const lyricAt = lyrics.at(fkey)
      return {
        id: song.id,
        name: song.name,
        size: song.size,
        specGz: tables.of(song),
        hasLyric: lyricAt !== undefined,
        fkey,
        lyricAt: lyricAt ?? 0,
      }
    })
    made = {
      songCount: rows.length,
      songBytes: rows.reduce((sum, { size }) => sum + size, 0),
      specReady: rows.filter(({ specGz }) => specGz).length,
      lyricCount: rows.filter(({ hasLyric }) => hasLyric).length,
      songsMark,
      json: Buffer.from(JSON.stringify(rows)),
    }
    return made
  }

  async function data({ req, res, query }: Call) {
    const { json, ...library } = await look()
    const now = Date.now() / 1000
    const devices = visitors.rows()
    const reply: LibPanelData = {
      ok: true,
      ...library,
      deviceCount: devices.length,
      deviceOnline: devices.filter(({ last }) => Math.abs(now - last) < ONLINE).length,
      acl: rule.get(),
      address: address(),
      version: VERSION,
      now: Math.floor(now),
      accounts: accounts(),
      devices,
    }
    const text = JSON.stringify(reply)
    const isKnown = query.get('have') === library.songsMark
    const plain = isKnown
      ? Buffer.from(text)
      : Buffer.concat([Buffer.from(`${text.slice(0, -1)},"songs":`), json, Buffer.from('}')])
    // In the house the line is quicker than the packing.
    const isPacked =
      !isOfHouse(clientAddress(req)) && /\bgzip\b/.test(String(req.headers['accept-encoding'] ?? ''))
    const body = isPacked ? await promisify(gzip)(plain, { level: 1 }) : plain
    if (isPacked) res.setHeader('content-encoding', 'gzip')
    sendJsonText(res, 200, body)
  }

  return owner.guard({
    'GET /api/lib/data': async (call) => {
      await data(call)
      return undefined
    },
    'POST /api/lib/empty': async () => {
      await songs.acceptEmpty()
      return { ok: true }
    },
    'POST /api/lib/acl': async (call) => {
      rule.save(await readJson<Acl>(call))
      return { ok: true }
    },
    'POST /api/lib/rename': async (call) => {
      const sent = await readJson<{ id: string; name: string }>(call)
      const name = nameOf(sent.name).trim()
      if (!name || name.length > 250) throw new Refusal(400, '歌名要 1~250 个字')
      const song = await find(sent.id)
      songs.rename(song.id, name)
      return { ok: true }
    },
    'GET /api/lib/lyric': async ({ query }) => {
      const song = await find(query.get('id'))
      return { ok: true, cur: locks.read(LIBRARY, keyOf(song))?.cur }
    },
    'POST /api/lib/lyric': async (call) => {
      const { id, lrc, title, artist } = await readJson<LibLyricSave>(call)
      if (typeof lrc !== 'string') throw new Refusal(400, '缺少歌词')
      const song = await find(id)
      const about = { title: textOf(title) || song.name, artist: textOf(artist) }
      locks.setLyric(LIBRARY, keyOf(song), lrc.trim() && { lrc, ...about })
      return { ok: true }
    },
    'POST /api/lib/spec': async (call) => {
      const { id, action } = await readJson<{ id: string; action: string }>(call)
      if (action !== 'rebuild' && action !== 'delete') throw new Refusal(400, '没有这种操作')
      const song = await find(id)
      if (!(await spectra.drop(song)) && action === 'delete')
        throw new Refusal(409, '这首歌的频谱正在生成，请稍后再试')
      if (action === 'rebuild') await spectra.get(song)
      return { ok: true }
    },
  })
}
