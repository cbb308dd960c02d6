import { Refusal } from './http'

const tooMany = (until: number) =>
  new Refusal(429, `试得太多了，请 ${Math.ceil((until - Date.now()) / 60_000)} 分钟后再试`)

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
      if (entry.count >= most) throw tooMany(entry.until)
      entry.count++
    },
    succeeded(key: string) {
      const entry = open.get(key)
      if (entry) entry.count--
    },
  }
}

/** Lets each key guess a few different things in ten minutes. A wrong guess counts once, however often it comes, and what
 *  was right stays open. */
export function guesses(most: number, span = 600_000) {
  const open = new Map<string, { wrong: Set<string>; until: number }>()
  const right = new Set<string>()
  return async (key: string, guess: string, isRight: () => boolean | Promise<boolean>) => {
    const known = `${key} ${guess}`
    if (right.has(known)) return isRight()
    const now = Date.now()
    if (open.size > 10_000) for (const [old, { until }] of open) if (until <= now) open.delete(old)
    const kept = open.get(key)
    const { wrong, until } = kept && kept.until > now ? kept : { wrong: new Set<string>(), until: now + span }
    open.set(key, { wrong, until })
    if (wrong.size >= most && !wrong.has(guess)) throw tooMany(until)
    // Until it turns out to be right, so that many at once gain nothing.
    wrong.add(guess)
    const found = await isRight()
    if (!found) return false
    wrong.delete(guess)
    right.add(known)
    for (const old of right) if (right.size > 10_000) right.delete(old)
    return true
  }
}

/** Lets few things be done at a time, and fewer for one key. */
export function places(most: number, ofOne: number) {
  const taken: string[] = []
  return async <T>(key: string, work: () => Promise<T>): Promise<T> => {
    if (taken.length >= most || taken.filter((other) => other === key).length >= ofOne)
      throw new Refusal(429, '服务器正忙，请稍后再试')
    taken.push(key)
    try {
      return await work()
    } finally {
      taken.splice(taken.indexOf(key), 1)
    }
  }
}

/** Does at most so many things at a time, in the order in which they came. */
export function few(most: number) {
  const waiting: (() => void)[] = []
  let busy = 0
  return async <T>(work: () => Promise<T>): Promise<T> => {
    if (busy < most) busy++
    else await new Promise<void>((go) => waiting.push(go))
    try {
      return await work()
    } finally {
      // Hands its place on.
      const next = waiting.shift()
      if (next) next()
      else busy--
    }
  }
}

/** Does one thing after the other. */
export const queue = () => few(1)
