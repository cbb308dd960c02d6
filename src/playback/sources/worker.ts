import { Policy } from '../../core/platform/platform'
import { _bc } from '../../core/runlog/breadcrumbs'
import { _runLog, _runLogMirror } from '../../core/runlog/runlog'
import { _plKey, type PlaylistItem } from '../../songs/list'
import { _plBigFile } from '../../storage/big_files'
import { _dlBytes } from '../../storage/download_state'
import { _SW_STREAM_PREFIX, type LfileMessage, type WorkerMessage } from '../../storage/stream_messages'

// The service worker answers addresses below /localstream/ with the bytes of songs that are stored here, in ranges,
// as a server would. The page hands it the files; a worker that was stopped meanwhile asks for them again.

/** Songs stream through a service worker only while one controls the page. */
export const _swStreamOk = () => !!navigator.serviceWorker?.controller

/** Browsers remember how long the song behind an address was, and would end a download that has grown since at its
 *  old end: each length has its own address. */
export function _swStreamUrl(item: PlaylistItem) {
  const key = _plKey(item)
  const bytes = _dlBytes.get(key)
  return _SW_STREAM_PREFIX + encodeURIComponent(key) + (bytes ? `?${bytes}` : '')
}

/** The files last handed over: what plays, and what played before it during a mix. */
const seeded = new Map<string, File>()

/** Hands the entry's file to the worker; false when there is none or it may not go there. */
export function _swStreamSeed(item: PlaylistItem): boolean {
  const { file } = item
  const worker = navigator.serviceWorker?.controller
  // iPhones run out of memory over a big file in a message.
  if (!file?.size || !worker || (Policy.bigFile === 'sw-stream' && _plBigFile(item))) return false
  const key = _plKey(item)
  if (!post(worker, key, file)) return false
  seeded.delete(key)
  seeded.set(key, file)
  for (const old of [...seeded.keys()].slice(0, -3)) seeded.delete(old)
  return true
}

/** The worker is to read the song's chunks, not the shorter file that it may have from before they were complete. */
export function _swStreamForget(item: PlaylistItem) {
  const key = _plKey(item)
  const worker = navigator.serviceWorker?.controller
  seeded.delete(key)
  if (worker) post(worker, key)
}

function post(worker: ServiceWorker, key: string, file?: File): boolean {
  try {
    worker.postMessage({ type: 'lfile', key, file } satisfies LfileMessage)
    return true
  } catch {
    return false
  }
}

export function startStream() {
  navigator.serviceWorker?.addEventListener('message', ({ data, source }: MessageEvent<WorkerMessage>) => {
    if (data?.type === 'lfile?') {
      const file = seeded.get(data.key)
      if (file) post(source as ServiceWorker, data.key, file)
    } else if (data?.type === 'swdiag' && data.msg) {
      _runLog('swdiag', data.msg.slice(0, 120))
      _runLogMirror()
      _bc(`swdiag ${data.msg.slice(0, 60)}`)
    }
  })
}
