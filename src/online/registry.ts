import { _accLoggedIn } from '../core/server/account'

/** A library that the user has registered. */
export interface LibraryEntry {
  id: string
  name: string
  url: string
  official: boolean
  code?: string
}

/** The page's own server is the official library. */
export const LIBS: LibraryEntry[] = [{ id: 'official', name: '官方曲库', url: '', official: true }]
/** The library whose list is shown. */
export const LIB_ACTIVE = 'official'

export const _libById = (id: string) => LIBS.find((lib) => lib.id === id) ?? null
export const _libDispName = (lib: LibraryEntry | null) => lib?.name ?? ''
export const _libIsOfficial = (lib: LibraryEntry | null) => !!lib?.official

/** Whether the library gives out songs now: the official one only to users who are logged in. */
export const _libIsConnected = (id: string) => {
  const lib = _libById(id)
  return !!lib && (!lib.official || _accLoggedIn())
}
/** Those that can be asked for songs now. */
export const _libConnectedList = () => LIBS.filter(({ id }) => _libIsConnected(id))
