import { Policy } from '../core/platform/platform'
import { _plKey, type PlaylistItem } from '../playback/list'
import { _SW_STREAM_PREFIX, type LfileMessage } from './stream_messages'

// The service worker answers addresses below /localstream/ with the bytes of songs that are stored here, in ranges,
// as a server would. The page hands it the files.

/** Songs stream through a service worker only while one controls the page. */
export const _swStreamOk = () => !!navigator.serviceWorker?.controller

export const _swStreamUrl = (item: PlaylistItem) => _SW_STREAM_PREFIX + encodeURIComponent(_plKey(item))

/** Hands the entry's file to the worker; false when there is none or it may not go there. Before every play: a worker
 *  that was stopped has forgotten its files. */
export function _swStreamSeed(item: PlaylistItem): boolean {
  const { file } = item
  const worker = navigator.serviceWorker?.controller
  if (!file?.size || !worker) return false
  // iPhones run out of memory over a big file in a message.
  if (Policy.bigFile === 'sw-stream' && file.size > 24 * 1024 * 1024) return false
  try {
    worker.postMessage({ type: 'lfile', key: _plKey(item), file } satisfies LfileMessage)
    return true
  } catch {
    return false
  }
}
