import { randomBytes } from 'node:crypto'
import { chmodSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import sqlite from 'node-sqlite3-wasm'
import { claim } from './guard'
import { mustHaveRoom } from './machine'

type Value = string | number | Uint8Array | null
type Row = Record<string, Value>

export type Store = ReturnType<typeof open>

/** What a song's mark says of its content, without the number that the drive has given it. */
export const CONTENT = "substr(mark, instr(mark, '-') + 1)"

const tables = `
  create table if not exists settings (name text primary key, value text) without rowid;
  create table if not exists users (
    id integer primary key, name text not null unique collate nocase, salt blob not null, hash blob not null);
  create table if not exists tokens (
    hash text primary key, user integer not null references users on delete cascade, used integer not null
  ) without rowid;
  -- Where an account was in use, and when last.
  create table if not exists places (
    user integer not null references users on delete cascade, address text not null, at integer not null,
    primary key (user, address)) without rowid;
  create table if not exists states (user integer primary key references users on delete cascade, doc text not null);
  -- Accounts whose document may call songs by keys that they had before.
  create table if not exists behind (user integer primary key references users on delete cascade);
  -- "scope" is the account, or the library itself.
  create table if not exists locks (
    scope text not null, song text not null, updated integer not null, doc text not null,
    primary key (scope, song)) without rowid;
  create table if not exists pairs (
    code text primary key, user integer not null references users on delete cascade, library text not null,
    url text not null, at integer not null, unique (user, library)) without rowid;
  -- Ids outlive a move of the file, which "mark" recognises. "title" is for files that aren't named after their song.
  create table if not exists songs (
    id text primary key, path text not null unique, mark text not null, title text) without rowid;
  -- Keys that songs have got since their first one.
  create table if not exists names (key text primary key, first text not null);
  drop index if exists songs_mark;
  create index if not exists songs_content on songs (${CONTENT});
  -- The latest run log and diagnostics of each page. "size" is what it counts for, "sender" whose share it takes.
  drop table if exists reports;
  create table if not exists told (
    cid text not null, kind text not null, sender text not null, at integer not null, size integer not null,
    doc text not null, primary key (cid, kind)) without rowid;
  -- "status": pending, approved or rejected; "note" tells its author why.
  create table if not exists market (
    id text primary key, kind text not null, name text not null, author text not null, size integer not null,
    at integer not null, status text not null, note text not null default '', doc text not null);
  create index if not exists market_order on market (kind, status, at);
`

function open(dir: string, spare: number) {
  const file = join(dir, 'server.db')
  // A killed server leaves its lock behind. Nobody else is here: see `claim`.
  rmSync(`${file}.lock`, { recursive: true, force: true })
  const db = new sqlite.Database(file)
  // A change is confirmed when it is on the disk: that is what "full" is for.
  db.exec('pragma locking_mode = exclusive; pragma journal_mode = wal; pragma synchronous = full;')
  db.exec(tables)
  // Songs whose files have gone keep their ids for their return.
  if (!db.get("select 1 from pragma_table_info('songs') where name = 'gone'"))
    db.exec('alter table songs add column gone integer not null default 0')
  chmodSync(file, 0o600)

  const store = {
    get: <T = Row>(sql: string, ...values: Value[]) => db.get(sql, values) as T | null,
    all: <T = Row>(sql: string, ...values: Value[]) => db.all(sql, values) as T[],
    run: (sql: string, ...values: Value[]) => db.run(sql, values).changes,
    /** All of it or nothing. */
    atomic<T>(change: () => T): T {
      db.exec('begin immediate')
      try {
        const result = change()
        db.exec('commit')
        return result
      } catch (error) {
        if (db.inTransaction) db.exec('rollback')
        throw error
      }
    },
    setting: (name: string) =>
      store.get<{ value: string }>('select value from settings where name = ?', name)?.value,
    set(name: string, value: string | null) {
      if (value === null) store.run('delete from settings where name = ?', name)
      else store.run('insert or replace into settings values (?, ?)', name, value)
    },
    /** A random text of this installation, made when it is first asked for. */
    secret(name: string) {
      const kept = store.setting(name)
      if (kept) return kept
      const made = randomBytes(24).toString('hex')
      store.set(name, made)
      return made
    },
    /** Refuses what may be large while the disk is nearly full. */
    mustHaveRoom: () => mustHaveRoom(dir, spare),
    close: () => db.close(),
  }
  return store
}

/** The server's database, or nothing while another server uses the folder. `spare`: bytes of the disk that are left to
 *  small things, such as logins and likes. */
export const openStore = async (dir: string, spare = 0) => ((await claim(dir)) ? open(dir, spare) : undefined)
