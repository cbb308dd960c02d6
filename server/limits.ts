import { Refusal } from './http'

/** Lets each key fail a few times in ten minutes. An attempt counts until it has succeeded, so that many at once gain
 *  nothing. */
export function limit(most: number, span = 600_000) {
  const open = new Map<string, { count: number; until: number }>()
  return {
    take(key: string) {
      const now = Date.now()
      if (open.size > 10_000) for (const [old, { until }] of open) if (until <= now) open.delete(old)
      const kept = open.get(key)
      const entry = kept && kept.until > now ? kept : { count: 0, until: now + span }
      open.set(key, entry)
      if (entry.count >= most)
        throw new Refusal(429, `试得太多了，请 ${Math.ceil((entry.until - now) / 60_000)} 分钟后再试`)
      entry.count++
    },
    succeeded(key: string) {
      const entry = open.get(key)
      if (entry) entry.count--
    },
  }
}

/** Does one thing after the other. */
export function queue() {
  let last: Promise<unknown> = Promise.resolve()
  return <T>(work: () => Promise<T>): Promise<T> => {
    const run = last.then(work)
    last = run.catch(() => {})
    return run
  }
}
