import { Policy } from '../../core/platform/platform'
import type { PlaylistItem } from '../../songs/list'
import { _plBigFile } from '../../storage/big_files'
import { fileUrl } from '../../storage/file_url'
import { setUrl } from '../../storage/whereabouts'
import type { Source } from './source'

/** Only iPhones and iPads: a big file in one piece gets the page killed there. */
export const ONLY_STREAMS = Policy.bigFile === 'sw-stream'

/** The player gets the song's file as it is, or whatever address the entry came with. */
export function whole(item: PlaylistItem): Source {
  let retried = false
  return {
    item,
    address() {
      if (ONLY_STREAMS && item.oid && _plBigFile(item)) return (!item.partial && item.url) || ''
      if (!item.url) setUrl(item, fileUrl(item))
      return item.url ?? ''
    },
    /** Safari fails now and then to read a file, and the disk that it came from may be gone: the entry has the stored one
     *  by then. */
    failed(silent) {
      if (silent || retried || !item.file) return
      retried = true
      URL.revokeObjectURL(item.url ?? '')
      setUrl(item, '')
      return 'again'
    },
  }
}
