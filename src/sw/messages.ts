import type { WorkerMessage } from '../storage/stream_messages'

declare const self: ServiceWorkerGlobalScope

/** Tells every open page, also those that another worker still serves; false when there is none. */
export async function tellPages(message: WorkerMessage): Promise<boolean> {
  const pages = await self.clients.matchAll({ type: 'window', includeUncontrolled: true })
  for (const page of pages) page.postMessage(message)
  return pages.length > 0
}

/** A line for the pages' run log. */
export const _swDiag = (msg: string) => void tellPages({ type: 'swdiag', msg }).catch(() => {})
