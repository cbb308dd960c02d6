// A device of an account for `sync.test.ts`: what the player has without its picture and sound, and handles for the test.
import { startElement } from '../src/audio/element'
import { setSource } from '../src/audio/features'
import { idbKeys, openDatabase } from '../src/core/db/db'
import { _accLoggedIn, startAccount } from '../src/core/server/account'
import { startApiBase } from '../src/core/server/api_base'
import { startWhose } from '../src/core/server/whose'
import { startAll } from '../src/core/start'
import { startStatus } from '../src/core/status/status'
import { startLockSync } from '../src/lyrics/lock_sync'
import { _plCurLocks, setLocks, startLocks } from '../src/lyrics/locks'
import { _accAuth, logOut } from '../src/online/account_session'
import {
  _libRemove,
  _libStoreSave,
  _libTombLoad,
  _libUpsert,
  LIBS,
  librariesEdited,
} from '../src/online/registry'
import { onlineStarts } from '../src/online/starts'
import { _plStatePull } from '../src/online/state_sync'
import { removeSongs } from '../src/playback/copies/remove_songs'
import { _startupRestore } from '../src/playback/copies/start_library'
import { storeAll } from '../src/playback/copies/store_songs'
import { songStarted } from '../src/songs/events'
import { _plLikedKeys, _plPushRecent, _plRecentKeys, _plToggleLike } from '../src/songs/favourites'
import { _plKey } from '../src/songs/key'
import { _plItems, setItems } from '../src/songs/list'
import { songsStarts } from '../src/songs/starts'
import { _plLibReady } from '../src/storage/library_ready'
import { listSettled, saveLibrary } from '../src/storage/library_record'
import { startRestore } from '../src/storage/restore'
import { entryAt } from '../src/storage/whereabouts'

const own = () => LIBS.filter((lib) => !lib.official)

const device = {
  ready: () => Promise.all([openDatabase(), _plLibReady]).then(() => {}),
  async login(name: string, password = 'secret 1') {
    const body = { name, password }
    return (await _accAuth('login', body)) || (await _accAuth('register', body))
  },
  logOut,
  changePassword: (password: string) => _accAuth('passwd', { old: 'secret 1', new: password }),
  async sync() {
    await _plStatePull()
    await listSettled()
  },
  /** Tells whether the song is liked now. */
  like(name: string) {
    const song = { name, size: 1 }
    _plToggleLike(song)
    return _plLikedKeys.has(_plKey(song))
  },
  play(name: string) {
    _plPushRecent({ name, size: 1 })
  },
  addLibrary(url: string) {
    _libUpsert(url)
    _libStoreSave()
    librariesEdited('')
  },
  /** Tells whether there was one. */
  removeLibrary(url: string) {
    const lib = own().find((one) => one.url === url)
    if (!lib) return false
    _libRemove(lib.id)
    librariesEdited('')
    return true
  },
  /** Songs of a library; none of their bytes are here. */
  async addSongs(...names: string[]) {
    setItems([..._plItems, ...names.map((name) => ({ name, size: 1, oid: name }))])
    await saveLibrary()
  },
  /** A file that the user has given another name. */
  async rename(from: string, to: string) {
    setItems(_plItems.map((item) => (item.name === from ? { ...item, name: to } : item)))
    await saveLibrary()
  },
  /** A file of this device. */
  async addFile(name: string) {
    const item = entryAt({ name, size: 1 }, { file: new File(['x'], name) })
    setItems([..._plItems, item])
    await saveLibrary()
    await storeAll([item])
    await saveLibrary()
  },
  /** A song of 8 bytes, of which 3 are here. */
  async addBeginning(name: string) {
    setItems([..._plItems, { name, size: 8, oid: name, file: new File(['abc'], name), partial: true }])
    await saveLibrary()
  },
  /** Its clock goes ahead of the others by that many ms. */
  setClock(ahead: number) {
    const now = Date.now
    Date.now = () => now() + ahead
  },
  /** Makes it the only song, and lets it begin. */
  begin(name: string) {
    const song = { name, size: 1 }
    setSource('player')
    setItems([song], 0)
    songStarted(song)
  },
  /** Locks lyrics of that title to the song that has begun. */
  lock(title: string) {
    const rest = { artist: '', source: '', lines: [], alignOffsetSec: 0 }
    setLocks([{ start: 0, end: 10, title, ...rest }])
  },
  unlock: () => setLocks([]),
  locked: () => _plCurLocks()?.segments[0]?.title,
  status: () => document.getElementById('status')?.textContent,
  removeSongs: (...names: string[]) =>
    removeSongs(_plItems.filter(({ name }) => names.includes(name)).map(_plKey)),
  /** Songs whose bytes are here. */
  stored: () => idbKeys('files'),
  state: () => ({
    loggedIn: _accLoggedIn(),
    liked: [..._plLikedKeys].sort(),
    recent: [..._plRecentKeys],
    libraries: own()
      .map(({ url }) => url)
      .sort(),
    refused: _libTombLoad().map(({ url }) => url),
    songs: _plItems.map(_plKey),
  }),
}
export type Device = typeof device
Object.assign(window, { device })

startAll(
  { startApiBase, startAccount, startWhose, startStatus, startElement, startRestore },
  { _startupRestore },
  songsStarts,
  onlineStarts,
  {
    startLocks,
    startLockSync,
  },
)
