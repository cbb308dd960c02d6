// What the page and the service worker tell each other about songs.

export const _SW_STREAM_PREFIX = '/localstream/'

/** Page to worker: the file to stream under this key. Without one the worker forgets the file that it has. */
export interface LfileMessage {
  type: 'lfile'
  key: string
  file?: File
}

/** Page to worker: the browser has cleared its copy of the player away. */
export interface PrecacheMessage {
  type: 'precache'
}

/** Worker to pages: it was stopped meanwhile and has forgotten the file; whoever handed it over does so again. */
interface LfileAskMessage {
  type: 'lfile?'
  key: string
}

/** Worker to pages: a line for the run log. */
interface SwdiagMessage {
  type: 'swdiag'
  msg: string
}

export type WorkerMessage = LfileAskMessage | SwdiagMessage
