/** Every address or value that the owner of an installation may set. Nothing else: every script may have them.
 *  The names under `.example` belong to nobody and answer nothing: put your own in their place. */
export const isPlaceholder = (address: string) => /\.example(\/|$)/.test(address)

/** Host of the production site; on any other host the page marks itself as a test installation. */
export const SITE_HOST = 'dj.qiravo.example'
/** API service of the production site. */
export const SITE_API_BASE = 'https://api.qiravo.example'
/** Plain-HTTP server that the app shells and the car build talk to. */
export const DIRECT_BASE = 'http://direct.qiravo.example:8000'
/** API service of pages that a static-pages host serves, and the domain of that host. */
export const CLOUD_API_BASE = 'https://cloud.qiravo.example'
export const STATIC_PAGES_DOMAIN = '.pages.qiravo.example'
/** Relay that carries live broadcasts between networks; until there is one, the page's own server does. */
export const RELAY_BASE = 'https://relay.qiravo.example'
/** Where a phone looks for the desktop program until the user names another place. */
export const DESKTOP_ADDRESS = '192.168.1.2:8790'
/** The address that people are told to open. */
export const PUBLIC_ENTRY = `https://${SITE_HOST}/`

/** Ports on the user's own machine: of the program's own server, and of its link. */
export const DESKTOP_SERVER_PORT = 8000
/** Unless the server names another one. */
export const DESKTOP_LINK_PORT = 8001
/** Port on which a computer takes in live broadcasts and shows them. */
export const LIVE_PORT = 8790

/** Titles of the two operator pages. */
export const PANEL_NAME = 'QiravoDJ 监控面板'
export const LIBRARY_PANEL_NAME = 'QiravoDJ 曲库服务器'
