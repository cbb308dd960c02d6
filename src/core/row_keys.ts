import { hasRemote } from './platform/platform'
import { clamp } from './text'

interface Layout {
  /** The last row leads to the first one, and back. */
  ring?: boolean
  /** How many stand side by side, where the rows are a grid. */
  columns?: number
}

/** The row to which an arrow, Home or End leads from row `at`, -1 for none; undefined for every other key. Lists answer
 *  these keys all in the same way. */
export function rowFor(e: KeyboardEvent, at: number, count: number, { ring, columns }: Layout = {}) {
  if (e.ctrlKey || e.metaKey || e.altKey) return
  const last = count - 1
  const down = columns ?? 1
  const steps: Record<string, number> = { ArrowUp: at - down, ArrowDown: at + down, Home: 0, End: last }
  if (columns) Object.assign(steps, { ArrowLeft: at - 1, ArrowRight: at + 1 })
  const to = steps[e.key]
  if (to === undefined || to === clamp(to, 0, last)) return to
  if (ring) return to < 0 ? last : 0
  // A remote control has no other keys to leave the list.
  return hasRemote ? undefined : clamp(at, 0, last)
}
