import { _accName } from '../core/server/account'
import { API_BASE } from '../core/server/api_base'
import type { PlaylistItem } from '../playback/list'

// Library servers know the user by an option of the address: the player's element cannot send headers.
function withName(url: string) {
  const name = _accName()
  return name ? `${url}${url.includes('?') ? '&' : '?'}acc=${encodeURIComponent(name)}` : url
}

/** Address on the active library. */
export const _onlineUrl = (path: string) => withName(API_BASE + path)

/** Address on the song's own library, whichever is active. */
export const _onlineUrlFor = (_item: Pick<PlaylistItem, 'lib' | 'url'>, path: string) => _onlineUrl(path)

/** The address that the player is given: one that was stored before the login gets the user's name. */
export const _zvPlayUrl = (url: string) =>
  /^https?:.*\/api\/online\/file\?/.test(url) && !/[?&]acc=/.test(url) ? withName(url) : url
